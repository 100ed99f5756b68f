/*
 * Shows the export settings that the selected layers or the page have for still images, lets the
 * user change them, and starts the export. Both exported sections render the same list component,
 * which compares the settings of its layers and works on one shared list, or on an empty one if
 * they differ. An edit in a row or in the popover makes a new list, which
 * writeStaticExportSettings writes to the layers without losing their animation settings. The
 * list, the popover and the preview share the open row, while the UI state holds whether the
 * preview is shown.
 */
import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { IMAGE_FORMAT_NAMES } from '../../../../shared/export/image-formats.ts'
import {
  exportFormatLabel,
  exportFormatOf,
  exportSizeText,
  hasSelectableSize,
} from '../../../../shared/export/setting-labels.ts'
import {
  nextExportSetting,
  parseExportSize,
  type Setting,
  withExportFormat,
  withExportSize,
} from '../../../../shared/export/settings.ts'
import {
  Button,
  Icon,
  IconButton,
  isMixed,
  MenuButton,
  PanelSection,
  Select,
  TextInput,
  useT,
} from '../../../design/index.ts'
import { isEquivalentEngineValue } from '../../controller/canvas-facades.ts'
import { useEditor, useNodes, useUi } from '../../controller/hooks.ts'
import { exportItems } from '../../export/run.ts'
import { EditorOnlyControls } from '../EditorOnlyControls.tsx'
import { exitToCanvas, readLayers } from '../handlers.ts'
import { useOpenItem } from '../list-entries.ts'
import { commonValue, idsOf } from '../mixed.ts'
import type { PageSectionProps, SectionProps } from '../places.ts'
import type { ShownFields } from '../shown-fields.ts'
import { AnimationExportSection } from './AnimationExportSection.tsx'
import { ExportPreview } from './ExportPreview.tsx'
import { ExportSettingsPopover } from './ExportSettingsPopover.tsx'
import './export.css'
import { staticExportSettings, writeStaticExportSettings } from './settings.ts'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /**
     * Unset counts as closed, because the section compares this with true. As UI state, it doesn't
     * depend on the section staying mounted.
     */
    exportPreview?: boolean
  }
}

const NONE: readonly Setting[] = []
/**
 * A preset takes the same path through parseExportSize as typed text. The menu checks the preset
 * that equals the text from exportSizeText, so both must be spelled alike.
 */
const SIZE_PRESETS = ['0.5x', '0.75x', '1x', '1.5x', '2x', '3x', '4x', '512w', '512h']

export const ExportSection = ({ nodes, mode }: SectionProps) => (
  <>
    {mode === 'motion' && <AnimationExportSection nodes={nodes} />}
    <ExportSettingsList nodes={nodes} />
  </>
)
ExportSection.shows = {} satisfies ShownFields

/**
 * The key mounts a new list for another page, so the busy state and the open row of one page don't
 * carry over to the next. Without a node, nothing is rendered.
 */
export const PageExportSection = ({ node }: PageSectionProps) =>
  node && <ExportSettingsList key={node.guid} nodes={[node]} page />

/** Export settings of the selected layers or of the page, with a button to export them and a preview. */
function ExportSettingsList({ nodes, page = false }: { nodes: readonly NodeRecord[]; page?: boolean }) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  const [busy, setBusy] = useState(false)
  const previewed = useUi((ui) => ui.exportPreview === true)
  // Only settings for still images are compared. Layers that differ just in their animation
  // settings therefore don't count as mixed.
  const found = commonValue(nodes, staticExportSettings, isEquivalentEngineValue)
  const differ = isMixed(found)
  // Mixed settings become an empty list, so "+" writes a list with one new setting to all the
  // layers, in place of what each of them had.
  const list = differ || !found ? NONE : found
  // The names are the React keys of the rows, so they have to line up with the list by index.
  const [open, setOpen, names] = useOpenItem(refs, list)
  const write = (next: readonly Setting[], label = 'Export settings') =>
    writeStaticExportSettings(ed, refs, next, label)
  // Both edits copy the list. It can be the very array in a layer's record, because
  // staticExportSettings returns that array if it has no animation setting, so it must not be
  // changed in place.
  const change = (index: number, setting: Setting) => write(list.with(index, setting))
  const remove = (index: number) => write(list.toSpliced(index, 1), 'Remove export settings')
  const run = async () => {
    setBusy(true)
    // The layers are read again at the click, and each is exported with its own settings. This is
    // why the button also works while the settings are mixed. The page is passed without a ref.
    const items = readLayers(ed, refs).map((node) => ({
      ref: page ? undefined : node.guid,
      name: node.name ?? '',
      settings: staticExportSettings(node),
    }))
    // The button stops loading even if the export fails.
    await exportItems(ed, items).finally(() => setBusy(false))
  }
  // This is undefined if the list no longer has a row at the open index. The popover is then not
  // rendered, and the preview uses the first setting.
  const opened = open && list[open.index]
  // The ID of the single layer, or false for several layers, whose button shows their number
  // instead of a name.
  const only = refs.length === 1 && refs[0]
  return (
    <>
      <PanelSection
        title={t('Export')}
        empty={!differ && list.length === 0}
        actions={
          <EditorOnlyControls>
            <IconButton
              icon="24.plus.small"
              label={t('Add export settings')}
              onClick={({ currentTarget: button }) => {
                // The new setting goes at the end, where scrollToNewRow looks for it.
                write([...list, nextExportSetting(list)], 'Add export settings')
                scrollToNewRow(button, list.length > 0)
              }}
            />
          </EditorOnlyControls>
        }
      >
        {differ && <p className="panel-list-note">{t('Click + to replace mixed content')}</p>}
        {list.length > 0 && (
          <EditorOnlyControls>
            <div className="panel-list" data-export-settings="">
              {list.map((setting, index) => (
                <ExportSettingRow
                  key={names[index]}
                  setting={setting}
                  open={open?.index === index}
                  onChange={(next) => change(index, next)}
                  onRemove={() => remove(index)}
                  onToggle={(anchor) => setOpen(open?.index === index ? null : { index, anchor })}
                />
              ))}
            </div>
          </EditorOnlyControls>
        )}
        {(differ || list.length > 0) && (
          <div className="export-run">
            <Button fullWidth loading={busy} onClick={() => void run()}>
              <span className="export-name">
                {only ? <ExportLayerLabel layer={only} /> : t('Export {n} layers', { n: nodes.length })}
              </span>
            </Button>
          </div>
        )}
        {list.length > 0 && (
          <div className="export-preview">
            <button
              type="button"
              aria-expanded={previewed}
              onClick={() => ed.ui.set({ exportPreview: !previewed })}
            >
              <Icon name={previewed ? '16.chevron.down' : '16.chevron.right'} />
              {t('Preview')}
            </button>
            {previewed && <ExportPreview refs={page ? NO_REFS : refs} setting={opened || list[0]!} />}
          </div>
        )}
      </PanelSection>
      {open && opened && (
        <ExportSettingsPopover
          setting={opened}
          refs={refs}
          anchor={open.anchor}
          onChange={(next) => change(open.index, next)}
          onClose={() => setOpen(null)}
        />
      )}
    </>
  )
}

/**
 * Scrolls a new row into view, because it may be below the edge of the window. If the pointer is over the "+" button,
 * this waits until the pointer leaves the button. Otherwise the list would move under the pointer, and the next click
 * could remove a row.
 */
function scrollToNewRow(addButton: Element, hasOtherRows: boolean) {
  // The first row has no list to be found in before it is added, so the last child of the whole
  // section is used instead. The query runs inside the callback, when the new row can be in the
  // document.
  const shown = hasOtherRows ? '[data-export-settings] > :last-child' : ':scope > :last-child'
  const show = () =>
    addButton.closest('.ds-section')?.querySelector(shown)?.scrollIntoView({ block: 'nearest' })
  // With the keyboard, or after the pointer has already left, there is no pointerleave to wait
  // for. The animation frame gives React time to render the row. The listener removes itself after
  // one call.
  if (addButton.matches(':hover')) addButton.addEventListener('pointerleave', show, { once: true })
  else requestAnimationFrame(show)
}

/**
 * One shared array, so the preview of a page gets the same reference at each render.
 */
const NO_REFS: readonly string[] = []

/**
 * Label of the export button for a single layer. This component reads the layer's name itself, because the section
 * doesn't render again when a layer is renamed.
 */
function ExportLayerLabel({ layer }: { layer: string }) {
  const t = useT()
  const [node] = useNodes([layer])
  return t('Export {name}', { name: node?.name ?? '' })
}

interface RowProps {
  setting: Setting
  open: boolean
  /**
   * Gets the complete new setting, not just the changed fields, because the list replaces the
   * whole entry.
   */
  onChange: (setting: Setting) => void
  onRemove: () => void
  /**
   * The anchor is the button that was clicked. The popover is placed next to it.
   */
  onToggle: (anchor: Element) => void
}

function ExportSettingRow({ setting, open, onChange, onRemove, onToggle }: RowProps) {
  const t = useT()
  const ed = useEditor()
  const size = exportSizeText(setting)
  // Without a selectable size, the field is disabled and shows "1x", and the menu of presets is
  // left out.
  const sized = hasSelectableSize(setting)
  const resize = (text: string) => {
    // Text that can't be read as a size gives no constraint and changes nothing. Picking "512w" in
    // the menu runs through here just like typing it.
    const constraint = parseExportSize(text)
    if (constraint) onChange(withExportSize(setting, constraint))
  }
  return (
    <div className="panel-item">
      <span className="export-row">
        <span className="menu-field">
          <TextInput
            label={t('Export size')}
            value={sized ? size : '1x'}
            disabled={!sized}
            onCommit={resize}
            onExit={exitToCanvas(ed)}
          />
          {sized && (
            <MenuButton
              label={t('Export sizes')}
              overField=".menu-field"
              entries={SIZE_PRESETS.map((id) => ({ id, label: id, checked: id === size }))}
              onSelect={resize}
            >
              <Icon name="16.chevron.down.small" />
            </MenuButton>
          )}
        </span>
        <Select
          label={t('Export format')}
          value={exportFormatOf(setting)}
          options={IMAGE_FORMAT_NAMES.map((value) => ({ value, label: exportFormatLabel(value) }))}
          onChange={(format) => onChange(withExportFormat(setting, format))}
        />
      </span>
      <span className="panel-item-actions">
        <IconButton
          icon="24.adjust.small"
          label={t('Export settings')}
          aria-expanded={open}
          onClick={(event) => onToggle(event.currentTarget)}
        />
        <IconButton icon="24.minus.small" label={t('Remove export settings')} onClick={onRemove} />
      </span>
    </div>
  )
}
