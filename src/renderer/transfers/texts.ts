/*
 * Turns upload records into the translated texts of the transfers panel: its title for all records
 * together, and the status, speed and remaining time of a single one. The functions keep no state.
 * Sizes are decimal, with 1000 bytes to a KB, and the speed text uses the same formatting as the
 * status.
 */
import { t, tp } from '../../shared/i18n/index.ts'
import type { UploadRecord } from '../../shared/store/transfers.ts'

export const isDownload = ({ direction }: UploadRecord): boolean => direction === 'download'
/**
 * Queued and retrying transfers count as in flight too.
 */
export const isInFlight = ({ state }: UploadRecord): boolean => state !== 'done' && state !== 'failed'

const fileCountText = (n: number) => tp(n, '{n} file', '{n} files')

/** Returns the title of the panel with all transfers, such as "Uploading 2 files". */
export function panelTitle(entries: readonly UploadRecord[]): string {
  // Running transfers decide the title first, then failures, and only then successes. A failure
  // therefore doesn't show in the title until everything else has ended.
  const flying = entries.filter(isInFlight)
  if (flying.length > 0) {
    const some = { files: fileCountText(flying.length) }
    if (flying.every(isDownload)) return t('Downloading {files}', some)
    return flying.some(isDownload) ? t('Transferring {files}', some) : t('Uploading {files}', some)
  }
  const failed = entries.filter(({ state }) => state === 'failed')
  // If both directions have failed, the title speaks of the upload.
  if (failed.length > 0) return failed.every(isDownload) ? t('Download failed') : t('Upload failed')
  const all = { files: fileCountText(entries.length) }
  return entries.every(isDownload) ? t('Downloaded {files}', all) : t('Uploaded {files}', all)
}

const UNITS = ['KB', 'MB', 'GB', 'TB']

/**
 * Shows one decimal below 100 and none from there on: 1540 gives 1.5 KB, and 123456789 gives 123
 * MB. Beyond the last unit, the number just keeps growing.
 */
export function formatBytes(bytes: number): string {
  if (bytes < 1000) return `${bytes} B`
  let value = bytes / 1000
  let unit = 0
  while (value >= 1000 && unit < UNITS.length - 1) {
    value /= 1000
    unit++
  }
  return `${value >= 100 ? Math.round(value) : Math.round(value * 10) / 10} ${UNITS[unit]}`
}

/**
 * Rounds seconds up and shows at least 1, so the text never says 0 seconds. 59.2 becomes 60 and
 * reads as about 1 minute.
 */
export function timeLeftText(seconds: number): string {
  const whole = Math.max(1, Math.ceil(seconds))
  if (whole < 60) return tp(whole, '{n} second left', '{n} seconds left')
  const minutes = Math.round(whole / 60)
  if (minutes < 60) return tp(minutes, 'About {n} minute left', 'About {n} minutes left')
  return tp(Math.round(minutes / 60), 'About {n} hour left', 'About {n} hours left')
}

export function statusText(entry: UploadRecord): string {
  // A record without an attempt number is taken to be on its second try.
  const { state, attempt = 2, bytesSent, bytesTotal } = entry
  const down = isDownload(entry)
  if (state === 'queued') return down ? t('Waiting to download…') : t('Waiting to upload…')
  if (state === 'retrying') return t('Trying again ({n})…', { n: attempt })
  if (state === 'done') {
    if (bytesTotal > 0) return formatBytes(bytesTotal)
    return down ? t('Downloaded') : t('Uploaded')
  }
  // The total isn't known yet, so there is no amount to compare with.
  if (bytesTotal === 0) return t('Preparing…')
  return t('{sent} of {total}', { sent: formatBytes(bytesSent), total: formatBytes(bytesTotal) })
}

export const missingImagesText = (n: number): string =>
  tp(n, '{n} image is missing', '{n} images are missing')

export function speedAndTimeLeftText({ bytesPerSecond, secondsLeft }: UploadRecord): string | null {
  // Only a missing speed hides the text, a speed of 0 is still shown.
  if (bytesPerSecond === undefined) return null
  const speed = t('{size} per second', { size: formatBytes(Math.round(bytesPerSecond)) })
  return secondsLeft === undefined ? speed : `${speed} · ${timeLeftText(secondsLeft)}`
}

/** Returns a transfer's progress, from 0 to 100. */
export const percentTransferred = ({ bytesSent, bytesTotal }: UploadRecord): number =>
  bytesTotal > 0 ? Math.floor((100 * bytesSent) / bytesTotal) : 0
