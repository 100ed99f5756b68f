/*
 * Builds the zoom button, its menu and the field for typing a zoom at the top of that menu. The
 * entries are created from the current state each time the menu asks for them, and a chosen id
 * goes to `runZoomMenuEntry`, which handles the menu's own ids and passes the rest on as editor
 * commands. The ids therefore carry meaning: a position in `PIXEL_PREVIEW` is the option's value,
 * and the text after `CATEGORY_PREFIX` is a category's id. The typed zoom skips this path and is
 * applied directly.
 */
import { useRef } from 'react'
import { evaluateConstantExpression, stripUnit } from '../../../../shared/design/expression.ts'
import { CATEGORY_COLORS } from '../../../../shared/dev/categories.ts'
import { t } from '../../../../shared/i18n/index.ts'
import {
  type ExitReason,
  Icon,
  MenuButton,
  type MenuEntry,
  type MenuItem,
  TextInput,
  useT,
} from '../../../design/index.ts'
import { COMMANDS_BY_ID, createCommandMenuItem, isEnabled, runEditorCommand } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useTopic } from '../../controller/hooks.ts'
import { applyModeToEngine } from '../../controller/modes.ts'
import { zoomTo } from '../../controller/zoom.ts'
import { removeCheckMark } from '../../menus/index.ts'
import { setViewOptionsWithToast } from '../basic-commands/view-options.ts'
import { readAnnotationCategories } from '../dev-mode/notes/annotations.ts'

/** Menu entries for the pixel preview, in the order of its values: 0 (off), 1 and 2. */
const PIXEL_PREVIEW = ['zoom.preview-off', 'zoom.preview-1x', 'zoom.preview-2x'] as const
const PROPERTY_LABELS = 'zoom.property-labels'
/**
 * Prefix of the menu entry ids for categories of annotations. The category's id follows, or nothing for "Show all
 * categories".
 */
const CATEGORY_PREFIX = 'zoom.category:'

/**
 * The zoom is a fraction that can carry rounding errors, so an exact comparison could leave "100%"
 * unchecked at 0.9999999.
 */
const isAlmostEqual = (a: number, b: number) => Math.abs(a - b) < 1e-6

function zoomMenuEntries(ed: EditorController): MenuEntry[] {
  const ui = ed.ui.get()
  const { zoom } = ed.store.camera
  // Returns an array with one entry or none, so that spreading it leaves out commands that aren't
  // registered.
  const item = (id: string, label?: string): MenuItem[] =>
    COMMANDS_BY_ID.has(id) ? [createCommandMenuItem(ed, id, label)] : []
  // Replaces the command's own check mark with a comparison to the current zoom. At a zoom of 0.5,
  // only `view.zoom-50` is checked.
  const factor = (id: string, value: number) =>
    item(id).map((entry) => ({ ...removeCheckMark(entry), checked: isAlmostEqual(zoom, value) }))
  const level = ui.pixelPreview ?? 0
  const info = COMMANDS_BY_ID.get('view.prototyping-info')
  return [
    ...item('view.zoom-in'),
    ...item('view.zoom-out'),
    ...item('view.zoom-fit'),
    ...factor('view.zoom-50', 0.5),
    ...factor('view.zoom-100', 1),
    ...factor('view.zoom-200', 2),
    '-',
    {
      id: 'zoom.pixel-preview',
      label: t('Pixel preview'),
      items: PIXEL_PREVIEW.map((id, n) => ({
        id,
        label: [t('Disabled'), '1x', '2x'][n]!,
        radio: true,
        checked: level === n,
      })),
    },
    ...item('view.pixel-grid'),
    ...item('view.snap-pixel-grid'),
    ...item('view.layout-guides'),
    ...item('view.rulers'),
    '-',
    ...item('view.multiplayer-cursors'),
    { id: PROPERTY_LABELS, label: t('Property labels'), checked: ui.propertyLabels },
    ...item('view.comments'),
    '-',
    {
      id: 'zoom.outlines',
      label: t('Outlines'),
      items: [
        ...item('view.outlines', 'Outlines'),
        '-',
        ...item('view.outline-hidden-layers'),
        ...item('view.outline-object-bounds'),
      ],
    },
    ...annotationMenuEntries(ed, item('view.annotations', 'Show annotations')),
    ...(info && isEnabled(ed, info) ? item(info.id) : []),
  ]
}

/** Returns the menu entries for annotations. In Dev Mode, users can choose to see only one category. */
function annotationMenuEntries(ed: EditorController, visibilityItems: MenuItem[]): MenuEntry[] {
  const { mode, annotationCategory: chosen = null } = ed.ui.get()
  // Entries with a null id are dropped, because null already stands for "all categories" in
  // `annotationCategory`. Outside Dev Mode the list stays empty, so the plain visibility entry is
  // returned without a submenu.
  const categories = mode === 'dev' ? readAnnotationCategories(ed).filter(({ id }) => id !== null) : []
  if (categories.length === 0) return visibilityItems
  return [
    {
      id: 'zoom.annotations',
      label: t('Annotations'),
      items: [
        ...visibilityItems,
        '-',
        { id: CATEGORY_PREFIX, label: t('Show all categories'), radio: true, checked: chosen === null },
        ...categories.map(({ id, label, preset, custom, color }) => ({
          id: `${CATEGORY_PREFIX}${id}`,
          label: preset && !custom ? t(label) : label,
          swatch: CATEGORY_COLORS[color],
          radio: true,
          checked: chosen === id,
        })),
      ],
    },
  ]
}

function runZoomMenuEntry(ed: EditorController, entryId: string) {
  // The index is the value to store: `zoom.preview-2x` is at position 2. Other ids give -1 and
  // fall through to the next checks.
  const level = PIXEL_PREVIEW.findIndex((each) => each === entryId)
  if (level >= 0) setViewOptionsWithToast(ed, { pixelPreview: level as 0 | 1 | 2 })
  else if (entryId === PROPERTY_LABELS) ed.ui.set((ui) => ({ propertyLabels: !ui.propertyLabels }))
  else if (entryId.startsWith(CATEGORY_PREFIX)) {
    // "Show all categories" has nothing after the prefix, so the slice is empty and becomes null.
    // The mode is applied afterwards because that call receives only the controller, not the new
    // category.
    ed.ui.set({ annotationCategory: entryId.slice(CATEGORY_PREFIX.length) || null })
    applyModeToEngine(ed)
  } else runEditorCommand(ed, entryId)
  ed.focusCanvas()
}

/** Below this zoom, in percent, one decimal place is shown. */
const TENTHS_BELOW = 10

/**
 * Uses one decimal below 10%: 0.0312 becomes "3.1%", while 1.256 becomes "126%". `Number` removes
 * a trailing zero, so 0.05 is shown as "5%" and not "5.0%".
 */
const formatZoom = (zoom: number) => `${Number((zoom * 100).toFixed(zoom * 100 < TENTHS_BELOW ? 1 : 0))}%`

/** Button that shows the zoom in percent. Its menu contains zoom levels and view options. */
export function ZoomMenu() {
  const t = useT()
  const ed = useEditor()
  // Only follow the zoom, so that moving the canvas doesn't render this component again.
  const zoom = useTopic(ed.store, 'camera', ({ camera }) => camera.zoom)
  return (
    <MenuButton
      label={t('Zoom')}
      tooltip={t('Zoom and view options')}
      className="editor-zoom"
      align="end"
      named
      entries={() => zoomMenuEntries(ed)}
      onSelect={(id) => runZoomMenuEntry(ed, id)}
      head={(close) => <ZoomField zoom={zoom} onDone={close} />}
    >
      {formatZoom(zoom)}
      <Icon name="16.chevron.down" />
    </MenuButton>
  )
}

function ZoomField({ zoom, onDone }: { zoom: number; onDone: () => void }) {
  const t = useT()
  const ed = useEditor()
  // Text that the field last committed. `onExit` reads it, so on Enter the commit has to arrive
  // before the exit. A ref is enough, as nothing displays it.
  const typed = useRef('')
  const field = useRef<HTMLDivElement>(null)
  const onExit = (reason: ExitReason) => {
    if (reason === 'enter') {
      const text = stripUnit(typed.current, '%')
      const value = evaluateConstantExpression(text)
      // Fractions are kept only below 10: "7.5" zooms to 0.075, but "150.7" is cut to 150 and
      // zooms to 1.5. If the expression gives NaN or 0, the digits at the start of the text are
      // used instead. Should that fail too, or the result be negative, the check below leaves the
      // zoom unchanged, and the menu is still closed.
      const percent = (value < TENTHS_BELOW ? value : Math.trunc(value)) || Number.parseInt(text, 10)
      if (percent > 0) zoomTo(ed, percent / 100)
      onDone()
      ed.focusCanvas()
    } else if (reason === 'escape') {
      // Escape only moves the focus from the field to the menu around it. `onDone` isn't called,
      // and the typed text is dropped.
      field.current?.closest<HTMLElement>('[role=menu]')?.focus({ preventScroll: true })
    }
    // Cleared on every exit, so that a later Enter without a new commit can't apply an old number.
    typed.current = ''
  }
  return (
    <div ref={field} className="editor-zoom-field">
      <TextInput
        label={t('Zoom')}
        value={formatZoom(zoom)}
        onCommit={(text) => {
          typed.current = text
        }}
        onExit={onExit}
      />
    </div>
  )
}
