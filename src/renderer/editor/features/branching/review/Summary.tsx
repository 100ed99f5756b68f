import { Banner, EmptyState, SegmentedControl, Spinner, useT } from '../../../../design/index.ts'
import { ChangeComparison, type ComparedSide } from './ChangeComparison.tsx'
import { ChangeDetails, ChangeList } from './ChangeList.tsx'
import { areConflictsDecided, ConflictResolver } from './ConflictResolver.tsx'
import { hasImage } from './changes.ts'
import type { MergePreviewState } from './use-merge-preview.ts'

export type SummaryView = 'changes' | 'conflicts'

interface SummaryProps {
  previewed: MergePreviewState
  view: SummaryView
  onView: (view: SummaryView) => void
  sides: readonly [ComparedSide, ComparedSide]
  /** Called when the user continues after deciding every conflict. */
  onNext: () => void
}

/** Shows the changes of a merge. The view "Conflicts" only shows the conflicts, which the user has to resolve. */
export function MergeSummary({ previewed: previewState, view, onView, sides, onNext }: SummaryProps) {
  const t = useT()
  const { preview, error, picks, setPicks, selected, select, docs } = previewState
  if (error !== null)
    return <EmptyState icon="24.warning" title={t('The changes couldn’t be compared')} body={error} />
  if (!preview || !docs)
    return (
      <div className="branch-wait">
        <Spinner size={24} />
      </div>
    )
  if (view === 'conflicts' && preview.conflicts.length > 0)
    return (
      <ConflictResolver
        preview={preview}
        picks={picks}
        onPicks={setPicks}
        docs={docs}
        selected={selected}
        onSelect={select}
        onNext={onNext}
      />
    )
  const chunk = preview.chunks.find(({ index }) => index === selected)
  if (preview.chunks.length === 0) return <EmptyState title={t('No changes')} />
  return (
    <>
      {!areConflictsDecided(preview, picks) && (
        <Banner
          tone="warning"
          className="branch-banner"
          action={{ label: t('Resolve conflicts'), onClick: () => onView('conflicts') }}
        >
          {t('Both files changed the same things. Decide which to keep.')}
        </Banner>
      )}
      <div className="branch-body">
        <div className="branch-side">
          <ChangeList chunks={preview.chunks} selected={selected} onSelect={select} />
        </div>
        {chunk && (
          <div className="branch-main">
            {hasImage(chunk) && (
              <ChangeComparison docs={docs} preview={preview} chunk={chunk} sides={sides} />
            )}
            <ChangeDetails chunk={chunk} />
          </div>
        )}
      </div>
    </>
  )
}

/** Switches between the views "Changes" and "Conflicts". Hidden if there are no conflicts. */
export function MergeSummaryViewSwitch({
  previewed,
  view,
  onView,
}: Pick<SummaryProps, 'previewed' | 'view' | 'onView'>) {
  const t = useT()
  const { preview } = previewed
  if (!preview?.conflicts.length) return null
  return (
    <SegmentedControl
      label={t('Show')}
      value={view}
      options={[
        { value: 'changes', label: t('Changes') },
        { value: 'conflicts', label: t('Conflicts') },
      ]}
      onChange={onView}
    />
  )
}
