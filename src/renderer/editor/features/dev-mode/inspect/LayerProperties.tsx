/*
 * Shows a layer's box diagram and below it one of three views: a plugin's output, generated code,
 * or a list of CSS properties. A plugin language takes precedence and hides the switch between
 * list and code. For CSS code of a vector layer, an SVG is also rendered in the background, and
 * the code is generated again when it arrives. The list is built from the CSS snippet directly and
 * doesn't wait for an SVG.
 */
import { useEffect, useMemo, useState } from 'react'
import { rotationAndMirror } from '../../../../../shared/dev/box.ts'
import { codeSections } from '../../../../../shared/dev/code.ts'
import { cssDeclarationRows, generateCssSnippet } from '../../../../../shared/dev/css.ts'
import { isVectorClass } from '../../../../../shared/dev/css-layer.ts'
import type { InspectInput } from '../../../../../shared/dev/inspection.ts'
import { pluginLanguageId } from '../../../../../shared/dev/panel/code.ts'
import { createBoxModel } from '../../../../../shared/dev/panel/rows.ts'
import { convertCssValue } from '../../../../../shared/dev/units.ts'
import type { Setting } from '../../../../../shared/export/settings.ts'
import { PanelSection, SegmentedControl, useT } from '../../../../design/index.ts'
import { readDeviceValue, writeDeviceValue } from '../../../../device-storage.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import { isExportAllowed } from '../../../controller/permissions.ts'
import { renderExport } from '../../../export/render.ts'
import type { ViewerDoc } from '../../../inspect/viewer-doc.ts'
import { CodeLanguageMenu, type CodeSettings } from '../code/CodeLanguageMenu.tsx'
import { CodeSections } from '../code/CodeSections.tsx'
import { CopyableValue } from '../copy-buttons.tsx'
import { PluginCode } from '../plugins/PluginCode.tsx'
import { useViewerDoc } from '../viewer-doc.ts'
import { BoxModel } from './BoxModel.tsx'

const VIEW_KEY = 'dev-code-view'
/**
 * The groups of a CSS snippet and their titles, in the order in which the list shows them. The
 * first item of each pair is used as a key of the snippet, so it has to match one exactly.
 */
const GROUPS = [
  ['layout', 'Layout'],
  ['position', 'Position'],
  ['other', 'Other'],
  ['typography', 'Typography'],
  ['style', 'Style'],
] as const

/** Shows a layer's dimensions as a diagram, and its code in the chosen language. */
export function LayerProperties({ input, settings }: { input: InspectInput; settings: CodeSettings }) {
  const t = useT()
  const doc = useViewerDoc()
  const [open, setOpen] = useState(true)
  // Anything stored other than "list" leads to the code view, also when nothing has been stored on
  // this device yet.
  const [view, setView] = useState<'code' | 'list'>(() =>
    readDeviceValue(VIEW_KEY) === 'list' ? 'list' : 'code',
  )
  const id = input.node.guid!
  const above = doc.parentOf(id)
  // Both bounds are measured on the page, so they can be compared with each other. A layer without
  // a parent passes null for the second one.
  const box = useMemo(
    () => createBoxModel(input.node, doc.boundsOnPage(id), above === null ? null : doc.boundsOnPage(above)),
    [input, doc, id, above],
  )
  return (
    <PanelSection title={t('Layer properties')} collapsible open={open} onOpenChange={setOpen}>
      <BoxModel model={box} />
      <div className="dev-bar">
        {settings.plugin ? (
          <span />
        ) : (
          <SegmentedControl
            label={t('List or code')}
            value={view}
            options={[
              { value: 'list', label: t('List') },
              { value: 'code', label: t('Code') },
            ]}
            onChange={(next) => {
              setView(next)
              writeDeviceValue(VIEW_KEY, next)
            }}
          />
        )}
        <CodeLanguageMenu {...settings} />
      </div>
      {settings.plugin ? (
        <PluginCode
          key={`${id} ${pluginLanguageId(settings.plugin)}`}
          input={input}
          language={settings.plugin}
          writer={settings.writer!}
        />
      ) : view === 'code' ? (
        <LayerCode input={input} settings={settings} />
      ) : (
        <CssPropertyList input={input} settings={settings} />
      )}
    </PanelSection>
  )
}

interface CodeProps {
  input: InspectInput
  settings: CodeSettings
}

function LayerCode({ input, settings: { language, units } }: CodeProps) {
  // Only CSS code uses the SVG. For other languages the hook still runs, as React requires, but it
  // renders nothing.
  const svg = useVectorSvg(input, language === 'css')
  // While `svg` is null, the code is generated from the input alone, so the user sees code
  // immediately. When the SVG arrives, this runs again with it.
  const sections = useMemo(
    () => codeSections(svg ? { ...input, svg } : input, language, units),
    [input, svg, language, units],
  )
  return <CodeSections layer={input.node.guid!} sections={sections} />
}

function CssPropertyList({ input, settings: { units } }: CodeProps) {
  const t = useT()
  const snippet = useMemo(() => generateCssSnippet(input), [input])
  return GROUPS.map(
    ([group, title]) =>
      snippet[group].length > 0 && (
        <div key={group} className="dev-group" role="group" aria-label={t(title)}>
          <h3>{t(title)}</h3>
          {cssDeclarationRows(snippet[group]).map(({ label, value }, i) => {
            // `i` is an index into both the rows and the snippet's declarations, so there must be
            // exactly one row for each declaration, in the same order. Otherwise a value would be
            // converted as if it belonged to another property.
            const shown = convertCssValue(snippet[group][i]!.property, value, units)
            return <CopyableValue key={`${i} ${label}`} label={label} value={shown} copy={shown} />
          })}
        </div>
      ),
  )
}

const SVG_SETTING: Setting = {
  imageType: 'SVG',
  constraint: { type: 'CONTENT_SCALE', value: 1 },
  contentsOnly: true,
  svgOutlineText: true,
}

/** Whether a layer or one of its ancestors is rotated or mirrored. */
function isRotatedOrMirroredOnPage(doc: ViewerDoc, id: string): boolean {
  // Starts with the layer itself and goes up until there is no parent, stopping at the first
  // match. An unrotated icon in a frame that is rotated by 30° therefore returns true.
  for (let at: string | null = id; at !== null; at = doc.parentOf(at)) {
    const { rotate, mirror } = rotationAndMirror({ transform: doc.geometryOf(at)?.transform })
    if (rotate || mirror) return true
  }
  return false
}

/**
 * Returns the SVG of a vector layer. Null for other layers, while the SVG is being rendered, and if the user isn't
 * allowed to export.
 */
function useVectorSvg(input: InspectInput, isEnabled: boolean): InspectInput['svg'] | null {
  const ed = useEditor()
  const doc = useViewerDoc()
  const allowed = useUi(() => isExportAllowed(ed))
  // The SVG is stored with the input it was made from, so that the last line of this hook can tell
  // whether it still belongs to the current layer.
  const [made, setMade] = useState<{ input: InspectInput; svg: InspectInput['svg'] } | null>(null)
  const draws = isEnabled && allowed && isVectorClass(input.node)
  useEffect(() => {
    if (!draws) return
    // Each run of the effect has its own flag, which the cleanup clears. If the user goes from
    // layer A to layer B while A is still being rendered, A's late result is ignored and can't
    // replace B's.
    let current = true
    const id = input.node.guid!
    void renderExport(ed, [id], SVG_SETTING).then(({ bytes }) => {
      // If the export returns no bytes, nothing is stored and the hook keeps returning null.
      if (current && bytes)
        setMade({
          input,
          svg: { markup: new TextDecoder().decode(bytes), transformed: isRotatedOrMirroredOnPage(doc, id) },
        })
    })
    return () => {
      current = false
    }
  }, [ed, doc, input, draws])
  // Inputs are compared by identity, so an old SVG is also hidden when the same layer is read
  // again after a change. `draws` is checked here too, because `made` stays in the state when the
  // language or the permission changes.
  return draws && made?.input === input ? made.svg : null
}
