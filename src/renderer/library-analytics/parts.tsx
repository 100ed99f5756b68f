import type { CSSProperties, ReactNode } from 'react'
import { EmptyState, Icon, Spinner, useT } from '../design/index.ts'
import { formatShortDay } from './usage-figures.ts'

export function LoadingOrError({ error }: { error: string | null }) {
  const t = useT()
  return (
    <div className="figures-wait">
      {error ? (
        <EmptyState icon="24.library" title={error} />
      ) : (
        <>
          <Spinner />
          {t('Loading…')}
        </>
      )}
    </div>
  )
}

export const Stat = ({ id, label, value }: { id: string; label: string; value: ReactNode }) => (
  <div className="figures-stat" data-stat={id}>
    <dt>{label}</dt>
    <dd>{value}</dd>
  </div>
)

/** A note that says up to which day insertions and detachments have been counted. */
export function DataDateNote({ throughDay }: { throughDay: string }) {
  const t = useT()
  return (
    <p className="figures-fresh">
      <Icon name="24.info" />
      {t('Insertions and detachments up to {day}. Instances are counted once a day in each file.', {
        day: formatShortDay(throughDay, { year: 'numeric' }),
      })}
    </p>
  )
}

/** A bar that shows one team's share of the total, from 0 to 1. */
export const ShareBar = ({ share }: { share: number }) => (
  <span className="figures-share" style={{ '--share': share } as CSSProperties} />
)
