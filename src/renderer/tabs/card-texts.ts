/*
 * Words the line about a tab's memory on its preview card, for memory in use or freed.
 */
import type { TabPreviewCard } from '../../shared/bridge.ts'
import { t } from '../../shared/i18n/index.ts'

export function memoryText({ kind, mb }: NonNullable<TabPreviewCard['memory']>): string {
  const gigabytes = mb >= 1024
  // The unit is chosen before rounding, so 1023.6 reads 1024MB.
  const memory = gigabytes ? (mb / 1024).toFixed(1) : String(Math.round(mb))
  if (kind === 'freed') {
    return gigabytes
      ? t('Offloaded tab: {memory}GB freed up', { memory })
      : t('Offloaded tab: {memory}MB freed up', { memory })
  }
  return gigabytes ? t('Memory usage: {memory}GB', { memory }) : t('Memory usage: {memory}MB', { memory })
}
