/*
 * Lets the user decide conflicts change by change. The parent owns both the picks and the
 * selection; this component derives the rest from them on each render and reports every decision
 * as a complete new picks object. The picks are stored per conflict id, but the buttons here
 * decide all conflicts of a change at once. A change with an image is shown as a comparison, any
 * other as text values.
 */
import type { MergeChunk, MergeSide } from '../../../../../shared/merge/index.ts'
import type { MergePreview, Picks } from '../../../../../shared/store/index.ts'
import { Badge, Button, Icon, MenuButton, ScrollArea, useT } from '../../../../design/index.ts'
import { ChangeComparison } from './ChangeComparison.tsx'
import { ConflictValues } from './ConflictValues.tsx'
import { changedItemName, hasImage } from './changes.ts'
import type { MergeDocuments } from './sides.ts'

interface ConflictsProps {
  preview: MergePreview
  picks: Picks
  onPicks: (picks: Picks) => void
  docs: MergeDocuments
  /** The `index` of the selected change. */
  selected: number | null
  onSelect: (index: number) => void
  onNext: () => void
}

/**
 * Builds picks for the given ids only, so a caller that wants to keep other decisions has to merge
 * them in.
 */
const pickSideForAll = (ids: readonly string[], side: MergeSide): Picks =>
  Object.fromEntries(ids.map((id) => [id, side]))

/**
 * Checks that each conflict has an entry, whichever side it names. Without conflicts the result is
 * true.
 */
export const areConflictsDecided = (preview: MergePreview, picks: Picks) =>
  preview.conflicts.every(({ id }) => id in picks)

/** Lists the conflicting changes, shows both versions of the selected one, and lets the user choose which to keep. */
export function ConflictResolver(props: ConflictsProps) {
  const { preview, picks, onPicks, docs, selected, onSelect, onNext } = props
  const t = useT()
  const chunks = preview.chunks.filter(({ conflicts }) => conflicts.length > 0)
  // Falls back to the first conflicting change if nothing is selected or the selected change has
  // no conflicts. The parent isn't told about this fallback. Undefined if there are no conflicts
  // at all, which hides the main area.
  const shown = chunks.find(({ index }) => index === selected) ?? chunks[0]
  // Returns a side only if all conflicts of the change agree on it. Picks of main and main give
  // 'main'. Main and branch give a set of two, and so do main and an undecided conflict, so both
  // return undefined. If none is decided, the set holds just undefined, which is returned as well.
  const pickOf = ({ conflicts }: MergeChunk) => {
    const sides = new Set(conflicts.map((id) => picks[id]))
    return sides.size === 1 ? [...sides][0] : undefined
  }
  // The spread order matters: the new picks come last, so they replace earlier ones for this
  // change, while decisions on other changes survive.
  const keep = (side: MergeSide) => shown && onPicks({ ...picks, ...pickSideForAll(shown.conflicts, side) })
  const pick = shown && pickOf(shown)
  // Resolve all passes a fresh object without the old picks, which loses nothing because it covers
  // every conflict of the preview. The menu ids must stay equal to the side names, as the cast
  // doesn't check them. The key on the comparison remounts it for another change, so the zoom
  // starts at 1 again. The merged image appears once all conflicts of the shown change are
  // decided, even if they were decided for different sides.
  return (
    <div className="branch-body">
      <div className="branch-side">
        <header>
          <h3>{t('Conflicts')}</h3>
          <MenuButton
            label={t('Resolve all')}
            named
            align="end"
            className="branch-resolve"
            entries={[
              { id: 'main', label: t('Pick main file') },
              { id: 'branch', label: t('Pick branch') },
            ]}
            onSelect={(side) =>
              onPicks(
                pickSideForAll(
                  preview.conflicts.map(({ id }) => id),
                  side as MergeSide,
                ),
              )
            }
          >
            {t('Resolve all')}
            <Icon name="16.chevron.down" />
          </MenuButton>
        </header>
        <ScrollArea className="branch-changes">
          {chunks.map((chunk) => {
            const side = pickOf(chunk)
            const page = chunk.canvasIsInternal ? t('Assets') : chunk.canvasName
            // Compares with the shown change instead of the selected index, so that the fallback
            // is highlighted too.
            return (
              <button
                key={chunk.index}
                type="button"
                className="branch-conflict"
                aria-current={chunk === shown}
                onClick={() => onSelect(chunk.index)}
              >
                <span>
                  {changedItemName(chunk)}
                  <small>{page}</small>
                </span>
                {side && (
                  <Badge tone={side === 'branch' ? 'brand' : 'default'}>
                    {side === 'branch' ? t('branch') : t('main')}
                  </Badge>
                )}
              </button>
            )
          })}
        </ScrollArea>
      </div>
      {shown && (
        <div className="branch-main">
          {hasImage(shown) ? (
            <ChangeComparison
              key={shown.index}
              docs={docs}
              preview={preview}
              chunk={shown}
              picks={shown.conflicts.every((id) => id in picks) ? picks : null}
              modes={false}
              sides={[
                { side: 'main', caption: t('Main file') },
                { side: 'branch', caption: t('Branch') },
              ]}
            />
          ) : (
            <ConflictValues docs={docs} preview={preview} chunk={shown} />
          )}
          <div className="branch-picks">
            <Button variant={pick === 'main' ? 'primary' : 'secondary'} onClick={() => keep('main')}>
              {t('Keep main')}
            </Button>
            <Button variant={pick === 'branch' ? 'primary' : 'secondary'} onClick={() => keep('branch')}>
              {t('Keep branch')}
            </Button>
            <span />
            <Button variant="primary" disabled={!areConflictsDecided(preview, picks)} onClick={onNext}>
              {t('Next')}
            </Button>
          </div>
        </div>
      )}
    </div>
  )
}
