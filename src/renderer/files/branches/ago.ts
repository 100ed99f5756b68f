import { t, tp } from '../../../shared/i18n/index.ts'

/** How long ago something happened; each step is rounded from the one before. Times in ms. */
export function ago(at: number, now = Date.now()): string {
  const seconds = Math.max(0, Math.round((now - at) / 1000))
  if (seconds < 60) return t('Just now')
  const minutes = Math.round(seconds / 60)
  if (minutes < 60) return tp(minutes, '{n} minute ago', '{n} minutes ago')
  const hours = Math.round(minutes / 60)
  if (hours < 24) return tp(hours, '{n} hour ago', '{n} hours ago')
  return tp(Math.round(hours / 24), '{n} day ago', '{n} days ago')
}
