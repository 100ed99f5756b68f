/*
 * Draws the navigation of the variables window: a flat list of collections and a tree of groups,
 * both made of entries that can be shown, renamed and opened as a menu. Selection, renaming and
 * menus live in the shared window model; only the marker of a group drag is local state. Entries
 * are memoised and reach the model through the `latest` ref when an event occurs. A drag runs from
 * `startGroupDrag` through `dropPositionIn` to `moveTo`, which changes the document.
 */
import { memo, type PointerEvent, type ReactNode, type RefObject, useMemo, useRef, useState } from 'react'
import type { NameGroup } from '../../../../shared/variables/names.ts'
import { Icon, IconButton, InlineEdit, ScrollArea, useT } from '../../../design/index.ts'
import { type EditorCollection, moveGroup, renameCollection, renameGroup } from '../../variables/index.ts'
import { createCollectionAndEditName } from './add-collection.ts'
import { trackDrag } from './drag.ts'
import { collectionMenu, groupMenu } from './menus.ts'
import { groupTreeOf } from './table-lines.ts'
import { VariableCount } from './VariableCount.tsx'
import { useVariablesWindow, type WindowModel } from './window-model.ts'

/** The sidebar of the variables window. Lists all collections, and the groups of the selected collection. */
export function Sidebar() {
  const t = useT()
  const model = useVariablesWindow()
  const { assets, collection, rows, group, renaming, locked, viewing } = model
  const [drop, setDrop] = useState<GroupDrop | null>(null)
  // Building the tree goes through all rows, so it's done again only when the rows change, not
  // when the selection or the drop marker does.
  const groups = useMemo(() => groupTreeOf(rows), [rows])
  // The entries read the current model from this ref instead of a property, so they don't render each time the model
  // changes.
  const latest = useRef(model)
  latest.current = model
  // Returns the id being renamed only if it's of the given kind, so a group path is never compared
  // with a collection's id. Null matches no entry, not even "All" with its empty path.
  const renamed = (kind: string) => (renaming?.kind === kind ? renaming.id : null)
  // Only the entry under the pointer gets a `drop` value. For the others the props stay equal
  // during a drag, so `memo` skips them. `setDrop` is passed directly because React keeps it the
  // same across renders.
  const entry = (path: string, label: string, count: number, depth: number) => (
    <GroupEntry
      path={path}
      label={label}
      count={count}
      depth={depth}
      locked={locked}
      latest={latest}
      shown={group === path}
      renaming={renamed('group') === path}
      drop={drop?.path === path ? drop.where : undefined}
      onDrop={setDrop}
    />
  )
  // Calls itself for the children, one level deeper each time. An entry is indented by 12 px per
  // level, so a group at depth 2 starts at 24 px.
  const tree = (list: readonly NameGroup[], depth: number): ReactNode =>
    list.map(({ path, name, count, children }) => (
      <div key={path}>
        {entry(path, name, count, depth)}
        {tree(children, depth + 1)}
      </div>
    ))
  return (
    <nav className="variables-side" aria-label={t('Collections')}>
      <ScrollArea>
        <header>
          <h3>{t('Collections')}</h3>
          {!viewing && (
            <IconButton
              icon="24.plus.small"
              label={t('Create collection')}
              onClick={() => createCollectionAndEditName(model)}
            />
          )}
        </header>
        {[...assets.collections, ...assets.library.collections].map((each) => (
          <CollectionEntry
            key={each.id}
            collection={each}
            shown={each === collection}
            renaming={renamed('collection') === each.id}
            latest={latest}
          />
        ))}
        {collection && (
          <>
            <header>
              <h3>{t('Groups')}</h3>
            </header>
            {entry('', t('All'), rows.length, 0)}
            {tree(groups, 0)}
          </>
        )}
      </ScrollArea>
    </nav>
  )
}

interface SidebarEntryProps {
  shown: boolean
  renaming: boolean
  /**
   * A ref, so its identity stays the same while its content changes. Handlers must read `current`
   * when they run, not when they're created.
   */
  latest: RefObject<WindowModel>
}

interface NameProps extends SidebarEntryProps {
  name: string
  onShow: () => void
  /** Called when the user wants to edit the name. Without it, the name can't be changed. */
  onEdit?: () => void
  onRename: (name: string) => void
  before?: ReactNode
  after?: ReactNode
}

/** The name of a collection or group. A click shows its variables, a double click renames it. */
function EditableEntryName({
  name,
  shown,
  renaming,
  latest: modelRef,
  onShow,
  onEdit,
  onRename,
  before,
  after,
}: NameProps) {
  // During renaming, the button gives way to a text field, as a field inside a button couldn't be
  // used normally. When editing ends, `renaming` is cleared in the model, which brings the button
  // back. The focus returns to the window except after a blur, where the user has already moved it
  // elsewhere.
  if (renaming)
    return (
      <>
        {before}
        <InlineEdit
          className="variables-entry-name"
          label={name}
          value={name}
          editing
          onCommit={onRename}
          onEditingChange={() => modelRef.current.set({ renaming: null })}
          onExit={(reason) => reason !== 'blur' && modelRef.current.focus()}
        />
        {after}
      </>
    )
  return (
    <button type="button" aria-current={shown || undefined} onClick={onShow} onDoubleClick={onEdit}>
      {before}
      <span className="variables-entry-name">{name}</span>
      {after}
    </button>
  )
}

const CollectionEntry = memo((props: SidebarEntryProps & { collection: EditorCollection }) => {
  const { collection, latest, shown } = props
  const { id, name, parent, node } = collection
  // Collections with a library key get their own icon and no rename handler, so a double click on
  // them does nothing more than the clicks do.
  const library = !!node.sourceLibraryKey
  return (
    <div
      className="variables-entry"
      data-collection={name}
      data-shown={shown ? '' : undefined}
      onContextMenu={(event) => {
        event.preventDefault()
        // The row's box is passed on to the menu's choices, while the menu itself opens at the
        // pointer.
        const anchor = event.currentTarget.getBoundingClientRect()
        const choices = collectionMenu(latest.current, collection, anchor)
        latest.current.set({ menu: { x: event.clientX, y: event.clientY, choices } })
      }}
    >
      <EditableEntryName
        {...props}
        name={name}
        before={<Icon name={library ? '16.library' : parent ? '16.variant' : '16.variable'} />}
        onShow={() => latest.current.show(id)}
        onEdit={
          library
            ? undefined
            : () => !latest.current.viewing && latest.current.set({ renaming: { kind: 'collection', id } })
        }
        onRename={(text) => renameCollection(latest.current.ed, id, text)}
      />
    </div>
  )
})

interface GroupDrop {
  path: string
  /**
   * 'before' and 'after' place the group next to the target, and 'into' makes it a child of the
   * target.
   */
  where: 'before' | 'after' | 'into'
}

interface GroupEntryProps extends SidebarEntryProps {
  /** The group's path, such as "Brand/Light". Empty for the entry "All". */
  path: string
  label: string
  count: number
  depth: number
  locked: boolean
  drop: GroupDrop['where'] | undefined
  onDrop: (drop: GroupDrop | null) => void
}

const GroupEntry = memo((props: GroupEntryProps) => {
  const { path, label, count, depth, shown, renaming, locked, drop, onDrop, latest } = props
  // The entry "All" isn't a group, and locked groups can't be edited. This one flag turns off
  // dragging, renaming and the context menu for both.
  const changeable = path !== '' && !locked
  const moveTo = ({ path: target, where }: GroupDrop) => {
    const { ed, collection, show } = latest.current
    // After a successful move, the collection is shown without a group, since the path of the
    // group in view may no longer exist. If nothing was moved, the view stays as it is.
    if (collection && moveGroup(ed, collection.id, path, target, where)) show(collection.id)
  }
  return (
    <div
      className="variables-entry"
      data-group={path}
      data-shown={shown ? '' : undefined}
      data-drop={drop}
      style={{ paddingInlineStart: depth * 12 }}
      onPointerDown={(event) => {
        // While the name is being edited, a press must place the cursor or select text in the
        // field and not start a drag.
        if (changeable && !renaming) startGroupDrag(event, path, onDrop, moveTo)
      }}
      onContextMenu={(event) => {
        event.preventDefault()
        const { set } = latest.current
        const choices = groupMenu(latest.current, path)
        if (changeable) set({ menu: { x: event.clientX, y: event.clientY, choices } })
      }}
    >
      <EditableEntryName
        {...props}
        name={label}
        after={<VariableCount n={count} />}
        onShow={() => latest.current.show(latest.current.collection?.id ?? null, path)}
        onEdit={changeable ? () => latest.current.set({ renaming: { kind: 'group', id: path } }) : undefined}
        onRename={(text) => renameGroupKeepingView(latest.current, path, text)}
      />
    </div>
  )
})

/**
 * Renames a group within its parent group. Slashes in the new name become spaces. If the table shows this group or one
 * of its subgroups, it keeps showing it under the new name.
 */
function renameGroupKeepingView(
  { ed, collection, group, set }: WindowModel,
  groupPath: string,
  newName: string,
) {
  // Keeps the path up to and including the last slash: "Brand/Light" renamed to "Dark" becomes
  // "Brand/Dark". A group at the top level has no slash, so `lastIndexOf` gives -1 and the kept
  // part is empty. A slash in the new name would create another level, which is why it's replaced.
  const to = groupPath.slice(0, groupPath.lastIndexOf('/') + 1) + newName.replaceAll('/', ' ').trim()
  // The slash in the prefix matters: without it, renaming "Brand" would also match a shown group
  // "Brandy". When "Brand/Light" becomes "Brand/Dark", a shown "Brand/Light/Hover" keeps its rest
  // "/Hover" and turns into "Brand/Dark/Hover".
  const isShown = group === groupPath || group.startsWith(`${groupPath}/`)
  if (collection && renameGroup(ed, collection.id, groupPath, to) && isShown)
    set({ group: to + group.slice(groupPath.length) })
}

/**
 * Returns where a dragged group would be dropped: before this entry if the pointer is in its top quarter, after it in
 * the bottom quarter, and otherwise into it.
 */
function dropPositionIn(entry: Element, clientY: number): GroupDrop['where'] {
  const { top, height } = entry.getBoundingClientRect()
  // The pointer's position as a share of the entry's height. For an entry with top 100 and height
  // 24, y 104 gives about 0.17 (before), y 112 gives 0.5 (into) and y 120 gives about 0.83
  // (after). Exactly 0.25 and 0.75 count as into.
  const at = (clientY - top) / height
  return at < 0.25 ? 'before' : at > 0.75 ? 'after' : 'into'
}

function startGroupDrag(
  event: PointerEvent,
  groupPath: string,
  showDrop: (drop: GroupDrop | null) => void,
  onDropped: (drop: GroupDrop) => void,
) {
  if (event.button !== 0) return
  // The latest target, kept here so that `end` can use it without reading React state.
  let drop: GroupDrop | null = null
  trackDrag(event, {
    move(_x, y, under) {
      const entry = under?.closest('[data-group]')
      const target = entry?.getAttribute('data-group')
      // A group can't be dropped on itself or into its own subgroups, as it would become its own
      // ancestor. The entry "All" has an empty path, so the test is for a string and not for a
      // truthy value. It has no siblings, so a drop there is 'into' at any height.
      const next: GroupDrop | null =
        !entry || typeof target !== 'string' || target === groupPath || target.startsWith(`${groupPath}/`)
          ? null
          : { path: target, where: target === '' ? 'into' : dropPositionIn(entry, y) }
      // Pointer moves arrive often. The sidebar is only told when the target or the position
      // changes, so it doesn't render for moves within the same quarter.
      if (next?.path !== drop?.path || next?.where !== drop?.where) showDrop(next)
      drop = next
    },
    end(dropped) {
      // The marker is removed first, and also when the drag was broken off, where no move follows.
      showDrop(null)
      if (dropped && drop) onDropped(drop)
    },
  })
}
