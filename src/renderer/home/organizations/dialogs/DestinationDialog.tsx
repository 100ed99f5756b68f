/*
 * Lets the user pick a place to move something to, from sections of rows that can be searched. The
 * sections are filtered by the search text and then flattened into one list, on which the arrow
 * keys and the confirm button work, while the rendering keeps the sections. The pick is stored as
 * a section title and row id and looked up again on each render, so it counts only while its row
 * is visible. Confirming by button, search field or double click reports the row to the caller,
 * who also has to close the dialog.
 */
import { type KeyboardEvent, useState } from 'react'
import { normalizeForSearch } from '../../../../shared/store/index.ts'
import { Button, Dialog, FolderGlyph, Icon, ScrollArea, SearchField, useT } from '../../../design/index.ts'
import type { DestinationRow, DestinationSection } from '../pages.ts'
import { TeamIcon } from '../TeamIcon.tsx'

interface DestinationDialogProps {
  title: string
  /** The destinations to choose from. Undefined while they are being loaded. */
  sections: readonly DestinationSection[] | undefined
  /**
   * Label of the confirm button, "Move" if left out.
   */
  confirm?: string
  onMove: (row: DestinationRow) => void
  onClose: () => void
}

/** Returns the destinations whose names match the search text, without headers and without indentation. */
function filterDestinations(sections: readonly DestinationSection[], text: string): DestinationSection[] {
  const needle = normalizeForSearch(text.trim())
  // With no search text, headers and indentation are kept. Only the outer array is copied.
  if (!needle) return [...sections]
  return sections
    .map(({ title, rows }) => ({
      title,
      rows: rows
        .filter(({ kind, label }) => kind !== 'header' && normalizeForSearch(label).includes(needle))
        .map((row) => ({ ...row, depth: 1 })),
    }))
    .filter(({ rows }) => rows.length > 0)
}

/**
 * Guards each way to confirm. A header or disabled row can't be moved to, nor can a missing one,
 * which occurs when nothing is picked.
 */
const isSelectable = (row: DestinationRow | undefined): row is DestinationRow =>
  row !== undefined && !row.disabled && row.kind !== 'header'

export function DestinationDialog({
  title,
  sections,
  confirm: confirmLabel,
  onMove,
  onClose,
}: DestinationDialogProps) {
  const t = useT()
  const [text, setText] = useState('')
  // The id alone isn't enough, because the same id may appear in more than one section. Section
  // titles therefore have to differ from each other.
  const [picked, setPicked] = useState<{ section: string; id: string } | null>(null)
  const shown = filterDestinations(sections ?? [], text)
  const rows = shown.flatMap(({ title: section, rows }) => rows.map((row) => ({ section, row })))
  const isPicked = (section: string, row: DestinationRow) =>
    picked?.section === section && picked.id === row.id
  // Undefined if the search hides the picked row, which disables the button. The pick itself is
  // kept, so clearing the search brings it back.
  const chosen = rows.find(({ section, row }) => isPicked(section, row))?.row
  const move = () => isSelectable(chosen) && onMove(chosen)

  /** Selects the previous or next destination with the arrow keys, even while the search field has the focus. */
  const handleArrowKey = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
    // The handler runs in the capture phase, before the search field sees the key. Stopping the
    // event here keeps the field from reacting, and preventing the default keeps the text cursor
    // in place.
    event.preventDefault()
    event.stopPropagation()
    // Disabled rows stay reachable with the arrow keys, and only headers are skipped. Such a row
    // can be highlighted but not confirmed.
    const choices = rows.filter(({ row }) => row.kind !== 'header')
    const at = choices.findIndex(({ section, row }) => isPicked(section, row))
    // With nothing visible picked, `at` is -1 and both arrows start at the first row.
    const next = at < 0 ? 0 : at + (event.key === 'ArrowDown' ? 1 : -1)
    // The index is kept inside the list, so the selection stops at the ends instead of wrapping.
    // With three rows and the last one picked, down gives 3, which becomes 2. An empty list gives
    // index 0 and thus undefined, and the pick stays as it is.
    const choice = choices[Math.max(0, Math.min(choices.length - 1, next))]
    if (choice) setPicked({ section: choice.section, id: choice.row.id })
  }
  return (
    <Dialog
      open
      size="medium"
      title={title}
      onClose={onClose}
      footer={
        <>
          <Button size="large" onClick={onClose}>
            {t('Cancel')}
          </Button>
          <Button size="large" variant="primary" disabled={!isSelectable(chosen)} onClick={move}>
            {confirmLabel ?? t('Move')}
          </Button>
        </>
      }
    >
      <div className="home-move" onKeyDownCapture={handleArrowKey}>
        <SearchField
          size="large"
          autoFocus
          aria-label={t('Search folders')}
          placeholder={t('Search folders')}
          value={text}
          onChange={setText}
          onExit={(reason) => reason === 'escape' && (text ? setText('') : onClose())}
          onSubmit={move}
        />
        <ScrollArea role="listbox" aria-label={t('Destinations')} className="home-destinations">
          {sections && rows.length === 0 && <p className="home-quiet">{t('No results')}</p>}
          {shown.map((section) => (
            <div key={section.title} role="presentation">
              {shown.length > 1 && <h3 className="org-section">{section.title}</h3>}
              {section.rows.map((row) => (
                <div
                  key={row.id}
                  role="option"
                  tabIndex={-1}
                  aria-selected={isPicked(section.title, row)}
                  aria-disabled={!isSelectable(row) || undefined}
                  data-header={row.kind === 'header' ? '' : undefined}
                  className="home-destination"
                  style={{ paddingLeft: 8 + (row.depth - 1) * 16 }}
                  ref={(element) => {
                    // The callback is a new function on each render, so React calls it again and a
                    // row picked with the arrow keys comes into view. "nearest" doesn't scroll if
                    // the row is already fully visible.
                    if (isPicked(section.title, row)) element?.scrollIntoView({ block: 'nearest' })
                  }}
                  onClick={() => row.kind !== 'header' && setPicked({ section: section.title, id: row.id })}
                  onDoubleClick={() => isSelectable(row) && onMove(row)}
                >
                  <span className="home-icon">
                    {row.kind === 'drafts' ? (
                      <Icon name="24.file" />
                    ) : row.kind === 'top' ? (
                      <Icon name="24.view.grid" />
                    ) : row.kind === 'team' || row.kind === 'header' ? (
                      <TeamIcon name={row.label} />
                    ) : (
                      <FolderGlyph color={row.color} />
                    )}
                  </span>
                  <span className="home-destination-name">{row.label}</span>
                  {row.note && <span className="home-quiet">{row.note}</span>}
                </div>
              ))}
            </div>
          ))}
        </ScrollArea>
      </div>
    </Dialog>
  )
}
