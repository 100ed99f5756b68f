import { useEffect, useState } from 'react'
import { Icon, useT } from '../../design/index.ts'
import './delayed-progress-bar.css'
import { useOpenProgress } from './open-progress.ts'

/**
 * Delay before the progress bar appears, in ms. Files that open faster never show it, which also saves the time to
 * render it.
 */
const SHOWN_AFTER_MS = 250

/** The progress bar over the empty canvas while a file is being opened. */
export function DelayedProgressBar() {
  const [shown, setShown] = useState(false)
  useEffect(() => {
    const timer = setTimeout(setShown, SHOWN_AFTER_MS, true)
    return () => clearTimeout(timer)
  }, [])
  return shown && <ProgressBar />
}

function ProgressBar() {
  const t = useT()
  const progress = useOpenProgress()
  return (
    <div
      className="open-loader"
      role="progressbar"
      aria-label={t('Loading file')}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(progress * 100)}
    >
      <Icon name="24.vuzir" size={32} />
      <div className="open-loader-track">
        <div className="open-loader-fill" style={{ width: `${(progress * 100).toFixed(1)}%` }} />
      </div>
    </div>
  )
}
