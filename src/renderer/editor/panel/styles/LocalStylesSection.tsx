/*
 * Lists the local styles by kind in folders that can be closed, and offers ways to create, edit,
 * duplicate and delete them. `styleListRows` turns the flat list of styles into rows, and
 * `LocalStylesSection` renders these as `FolderRow` and `StyleRow`. The closed headings and
 * folders are kept in the editor's UI state, while the open popover and context menu are local
 * state. Editing starts from the rendered row of a style, because its position on the screen
 * becomes the popover's anchor.
 */
import { useState } from 'react'
import {
  formatSizeAndLineHeight,
  STYLE_KIND_SINGULAR,
  STYLE_KINDS,
  type StyleKind,
} from '../../../../shared/styles/styles.ts'
import { splitName } from '../../../../shared/variables/names.ts'
import {
  ContextMenu,
  Icon,
  IconButton,
  MenuButton,
  PanelSection,
  tooltipProps,
  useT,
} from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { createStyle, deleteStyle, duplicateStyle } from '../../variables/styles.ts'
import type { StyleRecord } from '../../variables/variable-index.ts'
import { StyleIcon } from '../variables/asset-icons.tsx'
import { useLocalAssets } from '../variables/pills.tsx'
import { EditStylePopover } from './StylePopovers.tsx'
import './styles.css'

/** Headings of the list of styles, in English. */
const KIND_HEADINGS: Readonly<Record<StyleKind, string>> = {
  TEXT: 'Text styles',
  FILL: 'Color styles',
  EFFECT: 'Effect styles',
  GRID: 'Layout guide styles',
}
/** Text styles come first, because users look for them most often. */
const KIND_ORDER: readonly StyleKind[] = ['TEXT', ...STYLE_KINDS.filter((kind) => kind !== 'TEXT')]

/** A row of the list: a style, or a folder that contains the styles after it. */
type StyleListRow = { folder: string; depth: number } | { style: StyleRecord; depth: number }

/**
 * Returns the rows for the styles of one kind, with a row for each folder. The styles keep the order that the user gave
 * them, so a folder can occur more than once. The contents of closed folders are left out.
 */
export function styleListRows(
  styles: readonly StyleRecord[],
  isClosed: (folder: string) => boolean,
): StyleListRow[] {
  const lines: StyleListRow[] = []
  // Folders of the previous style. Comparing with them shows which folder rows the next style
  // still needs.
  let open: string[] = []
  for (const style of styles) {
    const { group } = splitName(style.name)
    const folders = group ? group.split('/') : []
    // Finds the first level at which the folders differ from the previous style's. After a style
    // in `a/b`, one in `a/c` differs at 1, so `a` gets no second row and `a/c` gets one.
    const shared = folders.findIndex((folder, at) => folder !== open[at])
    // No difference means that the style is in the same folder as the previous one or in a parent
    // of it, so no folder row is added.
    const from = shared < 0 ? folders.length : shared
    // Tells whether one of the first `depth` folders is closed. For `a/b` and a depth of 2, it
    // checks `a` and then `a/b`; for a depth of 0 it is false.
    const hiddenAt = (depth: number) =>
      folders.slice(0, depth).some((_, at) => isClosed(folders.slice(0, at + 1).join('/')))
    // The check at `depth` covers the parents but not the folder itself, so a closed folder keeps
    // its row and can be opened again.
    for (let depth = from; depth < folders.length; depth++)
      if (!hiddenAt(depth)) lines.push({ folder: folders.slice(0, depth + 1).join('/'), depth })
    // This must also happen for hidden styles. Otherwise, the second style in a closed folder
    // would add the folder's row again.
    open = folders
    if (!hiddenAt(folders.length)) lines.push({ style, depth: folders.length })
  }
  return lines
}

/** Section with the file's own styles. It is shown while nothing is selected. */
export function LocalStylesSection() {
  const t = useT()
  const ed = useEditor()
  const { styles } = useLocalAssets()
  // Holds two forms of key: the kind alone for a heading, and `kind:folder` for a folder. Folders
  // with the same name under different kinds thus close separately, but repeated rows of one
  // folder close together.
  const closed = useUi((ui) => ui.stylesClosed)
  // The rectangle is measured once when editing starts, so the popover doesn't depend on the row's
  // element staying in the document.
  const [editing, setEditing] = useState<{ id: string; anchor: DOMRect } | null>(null)
  const [menu, setMenu] = useState<{ id: string; x: number; y: number } | null>(null)
  const toggle = (key: string) => {
    // Works on a copy, so that the set in the UI state is replaced and not changed in place.
    const next = new Set(closed)
    // `delete` returns false if the key wasn't in the set, which means that the row was open and
    // has to be closed.
    if (!next.delete(key)) next.add(key)
    ed.ui.set({ stylesClosed: next })
  }
  // Finds a row by the attribute that `StyleRow` sets. A style in a closed folder or under a
  // closed heading has no row, so the result is undefined and `edit` does nothing.
  const rectOf = (id: string) => document.querySelector(`[data-local-style="${id}"]`)?.getBoundingClientRect()
  const edit = (id: string) => {
    const anchor = rectOf(id)
    if (anchor) setEditing({ id, anchor })
  }
  // Creates a style with an empty name and opens its popover. If no style was created, nothing
  // opens.
  const create = (kind: StyleKind) => {
    const id = createStyle(ed, kind, '')
    // wait until the new style's row has been rendered
    if (id) requestAnimationFrame(() => requestAnimationFrame(() => edit(id)))
  }
  // Kinds without styles get no heading. If none is left, the section counts as empty and shows
  // just its title and actions.
  const kinds = KIND_ORDER.filter((kind) => styles.some((style) => style.kind === kind))
  return (
    <PanelSection
      title={t('Styles')}
      empty={kinds.length === 0}
      actions={
        <MenuButton
          className="ds-icon-button"
          label={t('Create style')}
          tooltip
          align="end"
          entries={KIND_ORDER.map((kind) => ({ id: kind, label: t(STYLE_KIND_SINGULAR[kind]) }))}
          onSelect={(kind) => create(kind as StyleKind)}
        >
          <Icon name="24.plus.small" />
        </MenuButton>
      }
    >
      {kinds.length > 0 && (
        <div className="local-styles">
          {kinds.map((kind) => {
            const shut = closed.has(kind)
            const own = styles.filter((style) => style.kind === kind)
            return (
              <section key={kind} aria-label={t(KIND_HEADINGS[kind])}>
                <FolderRow
                  label={t(KIND_HEADINGS[kind])}
                  depth={0}
                  open={!shut}
                  onToggle={() => toggle(kind)}
                />
                {!shut &&
                  styleListRows(own, (folder) => closed.has(`${kind}:${folder}`)).map((line, at) =>
                    'folder' in line ? (
                      <FolderRow
                        // a folder can occur more than once, so its name alone isn't a unique key
                        key={`${at}${line.folder}`}
                        label={splitName(line.folder).leaf}
                        depth={line.depth + 1}
                        open={!closed.has(`${kind}:${line.folder}`)}
                        onToggle={() => toggle(`${kind}:${line.folder}`)}
                      />
                    ) : (
                      <StyleRow
                        key={line.style.id}
                        style={line.style}
                        depth={line.depth + 1}
                        onEdit={() => edit(line.style.id)}
                        onMenu={(x, y) => setMenu({ id: line.style.id, x, y })}
                      />
                    ),
                  )}
              </section>
            )
          })}
        </div>
      )}
      {editing && (
        <EditStylePopover id={editing.id} anchor={editing.anchor} onClose={() => setEditing(null)} />
      )}
      {menu && (
        <ContextMenu
          at={{ x: menu.x, y: menu.y }}
          entries={[
            { id: 'edit', label: t('Edit style') },
            { id: 'duplicate', label: t('Duplicate') },
            '-',
            { id: 'delete', label: t('Delete') },
          ]}
          onSelect={(action) => {
            // The last branch deletes, so a new menu entry needs its own condition before it.
            if (action === 'edit') edit(menu.id)
            else if (action === 'duplicate') duplicateStyle(ed, menu.id)
            else deleteStyle(ed, menu.id)
          }}
          onClose={() => setMenu(null)}
        />
      )}
    </PanelSection>
  )
}

/**
 * React reads the number as pixels, so a depth of 2 indents by 24 pixels, at the side where the
 * text starts.
 */
const indentStyle = (depth: number) => ({ paddingInlineStart: depth * 12 })

interface FolderRowProps {
  label: string
  depth: number
  open: boolean
  onToggle: () => void
}

/**
 * Used for the headings of kinds as well as for folders. Folders are passed a depth of at least 1,
 * so `data-top` marks the headings alone; undefined leaves the attribute out.
 */
const FolderRow = ({ label, depth, open, onToggle }: FolderRowProps) => (
  <button
    type="button"
    className="local-style-folder"
    aria-expanded={open}
    data-top={depth === 0 ? '' : undefined}
    style={indentStyle(depth)}
    onClick={onToggle}
  >
    <Icon name={open ? '16.chevron.down' : '16.chevron.right'} />
    {label}
  </button>
)

interface StyleRowProps {
  style: StyleRecord
  depth: number
  onEdit: () => void
  /**
   * Takes the pointer's position relative to the viewport, where the context menu then opens.
   */
  onMenu: (x: number, y: number) => void
}

/**
 * The name and the settings button both start editing. A right-click anywhere in the row opens the
 * context menu.
 */
function StyleRow({ style, depth, onEdit, onMenu }: StyleRowProps) {
  const t = useT()
  return (
    <div
      className="local-style"
      data-local-style={style.id}
      style={indentStyle(depth)}
      onContextMenu={(event) => {
        // Keeps the browser's own context menu from opening over this one.
        event.preventDefault()
        onMenu(event.clientX, event.clientY)
      }}
    >
      <button type="button" onClick={onEdit} {...tooltipProps(style.description || undefined)}>
        <StyleIcon style={style} />
        <span className="variable-name">{splitName(style.name).leaf}</span>
        {style.kind === 'TEXT' && (
          <span className="variable-value">{formatSizeAndLineHeight(style.node as never)}</span>
        )}
      </button>
      <IconButton icon="24.adjust.small" tone="secondary" label={t('Edit style')} onClick={onEdit} />
    </div>
  )
}
