/*
 * Renders the right-hand panel of a preview from the engine's selection. Several layers give a
 * count, one layer gives its properties, and an empty selection gives either a page overview or a
 * short note. The code settings travel down as a prop, and null in their place means that the
 * viewer may only export.
 */
import { useMemo } from 'react'
import { layerTypeLabel } from '../../shared/dev/box.ts'
import { isGroup } from '../../shared/document/layer-kinds.ts'
import { EmptyState, Icon, ScrollArea, useT } from '../design/index.ts'
import { useEditor, useEngineSelection } from '../editor/controller/hooks.ts'
import type { CodeSettings } from '../editor/features/dev-mode/code/CodeLanguageMenu.tsx'
import { useCodeSettings } from '../editor/features/dev-mode/code/use-code-language.ts'
import { CopyButton } from '../editor/features/dev-mode/copy-buttons.tsx'
import { ExportSection } from '../editor/features/dev-mode/inspect/ExportSection.tsx'
import { LayerSections } from '../editor/features/dev-mode/inspect/LayerSections.tsx'
import { PageOverview } from '../editor/features/dev-mode/inspect/PageOverview.tsx'
import { useViewerDoc } from '../editor/features/dev-mode/viewer-doc.ts'
import { editorLayerIcon, type LayerRowDetails } from '../editor/layers/layer-icons.ts'
import '../editor/features/dev-mode/dev-mode.css'
import '../editor/features/left-panel/left-panel.css'
import '../editor/features/dev-mode/inspect/inspect.css'

/**
 * Spread after the stored code settings, so these values win over fields of the same name and no
 * plugin is ever chosen here.
 */
const NO_PLUGINS = { plugins: [], plugin: null, writer: null, onPlugin() {} }

/**
 * Shows the properties and code of the selected layer to viewers of a preview, as Dev Mode does in the editor. With
 * `exportsOnly`, viewers can only export the layer.
 */
export function Inspector({ exportsOnly: showsOnlyExports }: { exportsOnly: boolean }) {
  const t = useT()
  const settings = { ...useCodeSettings(), ...NO_PLUGINS }
  const { refs } = useEngineSelection(useEditor().store)
  // The key remounts `LayerProperties` when another layer is selected, so state inside its
  // sections doesn't carry over from the previous layer.
  return (
    <aside className="preview-right dev-panel" aria-label={t('Inspect')}>
      <ScrollArea className="dev-scroll">
        {refs.length > 1 ? (
          <EmptyState title={t('{n} layers selected', { n: refs.length })} />
        ) : refs[0] !== undefined ? (
          <LayerProperties key={refs[0]} id={refs[0]} settings={showsOnlyExports ? null : settings} />
        ) : showsOnlyExports ? (
          <p className="preview-note">{t('Select a layer to see how it is built.')}</p>
        ) : (
          <PageOverview settings={settings} />
        )}
      </ScrollArea>
    </aside>
  )
}

function LayerProperties({ id, settings }: { id: string; settings: CodeSettings | null }) {
  const t = useT()
  const ed = useEditor()
  const doc = useViewerDoc()
  // Both reads are memoized, so a render with the same document object and id doesn't ask for them
  // again.
  const input = useMemo(() => doc.readInspectInput(id), [doc, id])
  const info = useMemo(() => ed.engine.componentInfo(id), [ed, id])
  // This return has to stay below the hooks, because React needs the same hooks to run in every
  // render.
  if (!input) return <EmptyState title={t("This layer can't be inspected")} />
  const { node } = input
  // A layer with an empty name is shown, and copied, under the translated label of its type.
  const name = node.name || t(layerTypeLabel(node))
  // `adding` is fixed at false and its callback does nothing, so a request from the sections to
  // start adding has no effect here.
  return (
    <>
      <header className="dev-head">
        <div className="dev-head-name">
          <h2 title={name}>
            <CopyButton text={name}>{name}</CopyButton>
          </h2>
        </div>
        <p className="dev-head-kind">
          <Icon name={editorLayerIcon({ ...node, group: isGroup(node) } as LayerRowDetails)} />
          {t(layerTypeLabel(node))}
        </p>
      </header>
      {settings ? (
        <LayerSections
          id={id}
          input={input}
          info={info}
          settings={settings}
          adding={false}
          onAdding={() => {}}
        />
      ) : (
        <ExportSection input={input} />
      )}
    </>
  )
}
