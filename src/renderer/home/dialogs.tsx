import { type ReactNode, useState } from 'react'
import { searchKey } from '../../shared/store/index.ts'
import {
  Button,
  Dialog,
  FolderGlyph,
  Icon,
  ScrollArea,
  SearchField,
  TextInput,
  useT,
} from '../design/index.ts'
import type { FolderIndex } from './folders.ts'

interface NameDialogProps {
  title: string
  label: string
  action: string
  initial?: string
  maxLength?: number
  onName: (name: string) => void
  onClose: () => void
}

/** Asks for a name; the action waits until there is one. */
export function NameDialog({
  title,
  label,
  action,
  initial = '',
  maxLength,
  onName,
  onClose,
}: NameDialogProps) {
  const t = useT()
  const [text, setText] = useState(initial)
  const name = text.trim() === initial ? '' : text.trim()
  return (
    <Dialog
      open
      title={title}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('Cancel')}</Button>
          <Button variant="primary" disabled={!name} onClick={() => name && onName(name)}>
            {action}
          </Button>
        </>
      }
    >
      <TextInput
        size="large"
        autoFocus
        label={label}
        placeholder={label}
        value={text}
        maxLength={maxLength}
        onChange={setText}
        onExit={(reason) => reason === 'escape' && onClose()}
      />
    </Dialog>
  )
}

export function NewFolderDialog({
  onCreate,
  onClose,
}: {
  onCreate: (name: string) => void
  onClose: () => void
}) {
  const t = useT()
  return (
    <NameDialog
      title={t('New folder')}
      label={t('Folder name')}
      action={t('Create folder')}
      onName={onCreate}
      onClose={onClose}
    />
  )
}

interface ConfirmDialogProps {
  title: string
  body: string
  action: string
  onConfirm: () => void
  onClose: () => void
}

export function ConfirmDialog({ title, body, action, onConfirm, onClose }: ConfirmDialogProps) {
  const t = useT()
  return (
    <Dialog
      open
      title={title}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('Cancel')}</Button>
          <Button variant="destructive" onClick={onConfirm}>
            {action}
          </Button>
        </>
      }
    >
      <p>{body}</p>
    </Dialog>
  )
}

interface MoveDialogProps {
  title: string
  folders: FolderIndex
  movesFolders: boolean
  /** Left out with all that is inside them. */
  exclude: ReadonlySet<string>
  /** Where the items are now; undefined when that is not one place. */
  current: string | null | undefined
  onMove: (destination: string | null) => void
  onClose: () => void
}

interface Destination {
  id: string | null
  label: string
  icon: ReactNode
  depth: number
}

export function MoveDialog({
  title,
  folders,
  movesFolders,
  exclude,
  current,
  onMove,
  onClose,
}: MoveDialogProps) {
  const t = useT()
  const [text, setText] = useState('')
  const [picked, setPicked] = useState<string | null | undefined>(undefined)
  const needle = searchKey(text.trim())
  const root: Destination = movesFolders
    ? { id: null, label: t('All folders'), icon: <Icon name="24.view.grid" />, depth: 0 }
    : { id: null, label: t('Drafts'), icon: <Icon name="24.file" />, depth: 0 }
  const all = folders.flatten(exclude).map(
    ({ folder, depth }): Destination => ({
      id: folder.id,
      label: folder.name,
      icon: <FolderGlyph color={folder.color} />,
      depth: depth - 1,
    }),
  )
  const rows = needle
    ? all.filter(({ label }) => searchKey(label).includes(needle)).map((row) => ({ ...row, depth: 0 }))
    : [root, ...all]
  // a search may have taken the picked row away
  const canMove = picked !== undefined && picked !== current && rows.some(({ id }) => id === picked)

  /** The keys of the list work from the search field too. */
  const walk = (event: React.KeyboardEvent) => {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
    event.preventDefault()
    event.stopPropagation()
    const at = rows.findIndex(({ id }) => id === picked)
    const next = at < 0 ? 0 : at + (event.key === 'ArrowDown' ? 1 : -1)
    const row = rows[Math.max(0, Math.min(rows.length - 1, next))]
    if (row) setPicked(row.id)
  }
  return (
    <Dialog
      open
      size="medium"
      title={title}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('Cancel')}</Button>
          <Button variant="primary" disabled={!canMove} onClick={() => canMove && onMove(picked)}>
            {t('Move')}
          </Button>
        </>
      }
    >
      <div className="home-move" onKeyDownCapture={walk}>
        <SearchField
          size="large"
          autoFocus
          aria-label={t('Search folders')}
          placeholder={t('Search folders')}
          value={text}
          onChange={setText}
          onExit={(reason) => reason === 'escape' && onClose()}
          onSubmit={() => canMove && onMove(picked)}
        />
        <ScrollArea role="listbox" aria-label={t('Destinations')} className="home-destinations">
          {rows.length === 0 && <p className="home-quiet">{t('No results')}</p>}
          {rows.map((row) => (
            <div
              key={row.id ?? 'root'}
              role="option"
              tabIndex={-1}
              aria-selected={row.id === picked}
              aria-disabled={row.id === current || undefined}
              className="home-destination"
              style={{ paddingLeft: 8 + row.depth * 16 }}
              ref={(element) => {
                if (row.id === picked) element?.scrollIntoView({ block: 'nearest' })
              }}
              onClick={() => setPicked(row.id)}
              onDoubleClick={() => row.id !== current && onMove(row.id)}
            >
              <span className="home-icon">{row.icon}</span>
              <span className="home-destination-name">{row.label}</span>
              {row.id === current && <span className="home-quiet">{t('Current place')}</span>}
            </div>
          ))}
        </ScrollArea>
      </div>
    </Dialog>
  )
}
