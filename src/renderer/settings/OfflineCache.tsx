/*
 * Shows how much space cached cloud files take on this device, and lets the user set the limit or
 * clear the cache. The cache details arrive in three ways: the first load, events watched from the
 * cloud store, and the answers to the user's own changes. All of them end in `setInfo`, so the
 * size, the limit and the buttons follow from one value. The sync status comes from a separate
 * hook, and its row appears only when the status has a user id.
 */
import { useEffect, useState } from 'react'
import { tp } from '../../shared/i18n/index.ts'
import { timeAgo } from '../../shared/i18n/times.ts'
import type { CacheInfo, DraftsStatus } from '../../shared/store/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { Button, Select, showToast, useNow, useT } from '../design/index.ts'
import { runOrShowError, useLoadedData } from '../load-and-run.ts'
import { formatBytes } from '../transfers/texts.ts'
import { LoadingOrError } from './LoadingOrError.tsx'
import { SettingsRow } from './SettingsRow.tsx'
import { SettingsSection } from './SettingsSection.tsx'
import { useDraftSyncStatus } from './use-drafts-status.ts'

const GB = 1024 ** 3
/**
 * In bytes. The first choice is half of 1024³, which `cacheLimitText` shows as 512 MB because it
 * is below 1 GB.
 */
const CACHE_LIMIT_CHOICES = [GB / 2, GB, 2 * GB, 5 * GB, 10 * GB, 20 * GB, 50 * GB]

/**
 * Formats the cache's size limit in binary units (1 GB = 1024³ bytes), in which the limits are defined. `formatBytes`
 * uses decimal units and would show 1.1 GB.
 */
const cacheLimitText = (bytes: number) =>
  bytes >= GB ? `${Math.round((bytes / GB) * 10) / 10} GB` : `${Math.round(bytes / 1024 ** 2)} MB`

/** Shows whether the drafts on this device are in sync with the cloud. */
function CloudSyncRow({ status: { online, checked, syncedAt } }: { status: DraftsStatus }) {
  const t = useT()
  const now = useNow(syncedAt ?? undefined)
  // Being offline counts as unreachable only once a check has been made; before that the row says
  // it is still checking. When online, a null `syncedAt` means there is no time to show, so the
  // row just says connected.
  const text = !online
    ? checked
      ? t('The cloud can’t be reached. Changes are sent once you’re back online.')
      : t('Checking…')
    : syncedAt === null
      ? t('Connected')
      : t('Up to date · checked {time}', { time: timeAgo(syncedAt, now) })
  return <SettingsRow label={t('Drafts in the cloud')} value={text} />
}

/** Shows how much disk space cached cloud drafts use, and lets the user limit or clear the cache. */
export function OfflineCache() {
  const t = useT()
  const [{ cloud }] = useState(getStoreClient)
  const { data: info, error, setData: setInfo, load } = useLoadedData(() => cloud.cacheInfo())
  const status = useDraftSyncStatus(cloud)
  const [busy, setBusy] = useState(false)
  // The inner arrow function returns the result of `watch`, which React takes as the cleanup of
  // the effect.
  useEffect(
    () =>
      cloud.watch((event) => {
        // The cast checks nothing at run time, so both fields are optional and are tested before
        // use. Events of other types are ignored.
        const { type, cache } = event as { type?: string; cache?: CacheInfo }
        if (type === 'cache' && cache) setInfo(cache)
      }),
    [cloud, setInfo],
  )

  // Waits for a call that has already been started and shows the cache details it answers with.
  // After a failure the details stay as they were and the result is undefined, which `clear` uses
  // to leave out its success message.
  const applyCacheInfo = async (asked: Promise<CacheInfo>) => {
    const done = await runOrShowError(() => asked)
    if (done) setInfo(done.value)
    return done?.value
  }
  // Clearing can leave pinned files behind, so the message depends on the count in the answer. The
  // button is disabled when all cached files are pinned: with 3 files and 3 pinned there is
  // nothing to clear.
  const clear = async () => {
    setBusy(true)
    const left = await applyCacheInfo(cloud.clearCache())
    setBusy(false)
    if (left)
      showToast({
        message:
          left.pinned > 0
            ? t('Cache cleared. Open files and files with changes not uploaded yet were kept.')
            : t('Cache cleared'),
      })
  }
  // Adds the current limit, so the select has an option for its value even if the limit isn't one
  // of the choices. A limit of 3 GB gives eight sizes and is sorted between 2 and 5 GB below; a
  // limit of 2 GB is already there, and the set drops the duplicate.
  const sizes = [...new Set([...CACHE_LIMIT_CHOICES, ...(info ? [info.limitBytes] : [])])]
  return (
    <SettingsSection title={t('Offline cache')}>
      <p>
        {t(
          'Files you open are kept on this computer, so they open quickly and work offline. When the cache is full, the files you opened longest ago are removed from this computer. They stay in your drafts.',
        )}
      </p>
      {status?.uid && <CloudSyncRow status={status} />}
      {error !== null && !info && <LoadingOrError error={error} onRetry={load} />}
      <div className="settings-actions">
        <Select
          label={t('Cache size')}
          width={160}
          disabled={!info}
          value={info ? String(info.limitBytes) : null}
          options={sizes
            .sort((a, b) => a - b)
            .map((size) => ({
              value: String(size),
              label: t('Up to {size}', { size: cacheLimitText(size) }),
            }))}
          onChange={(size) => void applyCacheInfo(cloud.setCacheLimit(Number(size)))}
        />
        <Button disabled={!info || info.files <= info.pinned} loading={busy} onClick={() => void clear()}>
          {t('Clear cache')}
        </Button>
        <span className="settings-quiet">
          {info
            ? tp(info.files, '{size} used by {n} file', '{size} used by {n} files', {
                size: formatBytes(info.usedBytes),
              })
            : '…'}
        </span>
      </div>
    </SettingsSection>
  )
}
