/*
 * Lists the changes of a merge grouped by page, and separately the details of a single change. The
 * list holds no selection of its own: it highlights the change whose index the parent passes in,
 * and reports clicks back to it.
 */
import type { MergeChunk } from '../../../../../shared/merge/index.ts'
import { Icon, ScrollArea, useT } from '../../../../design/index.ts'
import { changedItemName, changeKindLabel, describeLayerChange, groupChangesByPage } from './changes.ts'

interface ChangeListProps {
  chunks: readonly MergeChunk[]
  /** The `index` of the selected change. */
  selected: number | null
  /**
   * Receives the chunk's own `index`, not its position in the list, which differs once changes are
   * grouped by page.
   */
  onSelect: (index: number) => void
}

export function ChangeList({ chunks, selected, onSelect }: ChangeListProps) {
  const t = useT()
  const groups = groupChangesByPage(chunks)
  if (groups.length === 0) return <p className="branch-hint">{t('No changes')}</p>
  return (
    <ScrollArea className="branch-changes">
      {groups.map(({ id, name, chunks: own }) => (
        <section key={id} aria-label={name}>
          <h3>{name}</h3>
          {own.map((chunk) => (
            <button
              key={chunk.index}
              type="button"
              aria-current={chunk.index === selected}
              data-phase={chunk.phase ?? undefined}
              onClick={() => onSelect(chunk.index)}
            >
              <span>{changedItemName(chunk)}</span>
              {chunk.conflicts.length > 0 && <Icon name="24.warning" />}
              <small>{changeKindLabel(chunk)}</small>
            </button>
          ))}
        </section>
      ))}
    </ScrollArea>
  )
}

export function ChangeDetails({ chunk }: { chunk: MergeChunk }) {
  const t = useT()
  // An updated layer without changed fields has nothing to describe, so it is dropped. Other
  // phases stay even with an empty field list, since the phase itself is the news. If nothing
  // remains, the whole section disappears, heading included.
  const told = (chunk.details ?? []).filter(({ phase, fields }) => phase !== 'updated' || fields.length > 0)
  if (told.length === 0) return null
  return (
    <section className="branch-details">
      <h3>{t('Change details')}</h3>
      {told.map((detail) => (
        <p key={detail.guid}>
          <strong>{detail.name || detail.type}</strong>
          <span>{describeLayerChange(detail).join(' · ')}</span>
        </p>
      ))}
    </section>
  )
}
