import { type PointerEvent, type ReactNode, useState } from 'react'
import { groupTree, type NameGroup } from '../../../../shared/variables/names.ts'
import { Icon, IconButton, InlineEdit, ScrollArea, useT } from '../../../design/index.ts'
import {
  createCollection,
  type EditorCollection,
  moveGroup,
  renameCollection,
  renameGroup,
} from '../../variables/index.ts'
import { Count } from './Count.tsx'
import { followDrag } from './drag.ts'
import { collectionChoices, groupChoices } from './menus.ts'
import { type Renaming, useWindow } from './window-model.ts'

/** The collections, and the groups of the one shown. */
export function Sidebar() {
  const t = useT()
  const { ed, assets, collection, variables, group, readOnly, set, show } = useWindow()
  const [drop, setDrop] = useState<GroupDrop | null>(null)
  const create = () => {
    const made = createCollection(ed)
    if (!made) return
    show(made)
    set({ renaming: { kind: 'collection', id: made } })
  }
  return (
    <nav className="variables-side" aria-label={t('Collections')}>
      <ScrollArea>
        <header>
          <h3>{t('Collections')}</h3>
          <IconButton icon="24.plus.small" label={t('Create collection')} onClick={create} />
        </header>
        {[...assets.collections, ...assets.library.collections].map((each) => (
          <CollectionEntry key={each.id} collection={each} shown={each === collection} />
        ))}
        {collection && (
          <>
            <header>
              <h3>{t('Groups')}</h3>
            </header>
            <GroupEntry
              path=""
              label={t('All')}
              count={variables.length}
              shown={group === ''}
              drop={drop}
              onDrop={setDrop}
            />
            <Groups
              groups={groupTree(variables.map(({ name }) => name))}
              depth={0}
              drop={drop}
              onDrop={readOnly ? () => {} : setDrop}
            />
          </>
        )}
      </ScrollArea>
    </nav>
  )
}

interface EntryProps {
  label: string
  shown: boolean
  renaming: Renaming | null
  onRename: (name: string) => void
  icon?: ReactNode
  children?: ReactNode
}

/** Both lists are of these: one press shows, two rename. */
function EntryLabel({ label, renaming, onRename, icon, children }: Omit<EntryProps, 'shown'>) {
  const { set, focus } = useWindow()
  return (
    <>
      {icon}
      <InlineEdit
        className="variables-entry-name"
        label={label}
        value={label}
        editing={renaming !== null}
        onCommit={onRename}
        onEditingChange={(editing) => !editing && set({ renaming: null })}
        onExit={(reason) => reason !== 'blur' && focus()}
      />
      {children}
    </>
  )
}

function CollectionEntry({ collection, shown }: { collection: EditorCollection; shown: boolean }) {
  const model = useWindow()
  const { ed, renaming, set, show } = model
  const { id, name } = collection
  const library = !!collection.node.sourceLibraryKey
  const own = renaming?.kind === 'collection' && renaming.id === id ? renaming : null
  return (
    <div
      className="variables-entry"
      data-collection={name}
      data-shown={shown ? '' : undefined}
      onContextMenu={(event) => {
        event.preventDefault()
        const anchor = event.currentTarget.getBoundingClientRect()
        set({
          menu: { x: event.clientX, y: event.clientY, choices: collectionChoices(model, collection, anchor) },
        })
      }}
    >
      {own ? (
        <EntryLabel
          label={name}
          icon={<CollectionIcon collection={collection} />}
          renaming={own}
          onRename={(text) => renameCollection(ed, id, text)}
        />
      ) : (
        <button
          type="button"
          aria-current={shown || undefined}
          onClick={() => show(id)}
          onDoubleClick={() => !library && set({ renaming: { kind: 'collection', id } })}
        >
          <CollectionIcon collection={collection} />
          <span className="variables-entry-name">{name}</span>
        </button>
      )}
    </div>
  )
}

const CollectionIcon = ({ collection }: { collection: EditorCollection }) => (
  <Icon
    name={collection.node.sourceLibraryKey ? '16.library' : collection.parent ? '16.variant' : '16.variable'}
  />
)

// ---------------------------------------------------------------- groups

interface GroupDrop {
  path: string
  where: 'before' | 'after' | 'into'
}
interface DropProps {
  drop: GroupDrop | null
  onDrop: (drop: GroupDrop | null) => void
}

function Groups({ groups, depth, ...rest }: DropProps & { groups: readonly NameGroup[]; depth: number }) {
  const { group } = useWindow()
  return groups.map(({ path, name, count, children }) => (
    <div key={path}>
      <GroupEntry {...{ path, count }} label={name} depth={depth} shown={group === path} {...rest} />
      <Groups groups={children} depth={depth + 1} {...rest} />
    </div>
  ))
}

interface GroupEntryProps extends DropProps {
  /** Empty for the whole collection. */
  path: string
  label: string
  count: number
  depth?: number
  shown: boolean
}

function GroupEntry({ path, label, count, depth = 0, shown, drop, onDrop }: GroupEntryProps) {
  const model = useWindow()
  const { ed, collection, group, renaming, locked, set, show } = model
  const id = collection?.id ?? null
  const own = path && renaming?.kind === 'group' && renaming.id === path ? renaming : null
  const rename = (text: string) => {
    const slash = path.lastIndexOf('/') + 1
    const to = path.slice(0, slash) + text.replaceAll('/', ' ').trim()
    if (id && renameGroup(ed, id, path, to) && (group === path || group.startsWith(`${path}/`)))
      set({ group: to + group.slice(path.length) })
  }
  return (
    <div
      className="variables-entry"
      data-group={path}
      data-shown={shown ? '' : undefined}
      data-drop={drop?.path === path ? drop.where : undefined}
      style={{ paddingInlineStart: depth * 12 }}
      onPointerDown={(event) => {
        if (path && id && !locked && !own) startGroupDrag(event, path, onDrop, drag)
      }}
      onContextMenu={(event) => {
        event.preventDefault()
        if (path && !locked)
          set({ menu: { x: event.clientX, y: event.clientY, choices: groupChoices(model, path) } })
      }}
    >
      {own ? (
        <EntryLabel label={label} renaming={own} onRename={rename}>
          <Count n={count} />
        </EntryLabel>
      ) : (
        <button
          type="button"
          aria-current={shown || undefined}
          onClick={() => show(id, path)}
          onDoubleClick={() => path && !locked && set({ renaming: { kind: 'group', id: path } })}
        >
          <span className="variables-entry-name">{label}</span>
          <Count n={count} />
        </button>
      )}
    </div>
  )

  function drag({ path: target, where }: GroupDrop) {
    if (id && moveGroup(ed, id, path, target, where)) show(id)
  }
}

/** The top quarter of an entry is before it, the bottom quarter after it, and between lies its inside. */
function placeIn(entry: Element, y: number): GroupDrop['where'] {
  const { top, height } = entry.getBoundingClientRect()
  const at = (y - top) / height
  return at < 0.25 ? 'before' : at > 0.75 ? 'after' : 'into'
}

function startGroupDrag(
  event: PointerEvent,
  path: string,
  show: (drop: GroupDrop | null) => void,
  done: (drop: GroupDrop) => void,
) {
  if (event.button !== 0) return
  let drop: GroupDrop | null = null
  followDrag(event, {
    move(_x, y, under) {
      const entry = under?.closest('[data-group]')
      const target = entry?.getAttribute('data-group')
      const next: GroupDrop | null =
        !entry || typeof target !== 'string' || target === path || target.startsWith(`${path}/`)
          ? null
          : { path: target, where: target === '' ? 'into' : placeIn(entry, y) }
      if (next?.path !== drop?.path || next?.where !== drop?.where) show(next)
      drop = next
    },
    end(dropped) {
      show(null)
      if (dropped && drop) done(drop)
    },
  })
}
