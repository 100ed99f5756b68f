/*
 * Lets the user choose how posts are exported, runs the export and reports problems. The dialog is
 * open while `socialExport` in the UI state contains post ids. The form stores only the user's
 * choices and derives the plans from them, so a change in a row goes up to the form, through
 * `planExports`, and comes back to the row as a new plan. The export gets the same ids and
 * choices, not the plans. If it brings errors or additional warnings, a list of results replaces
 * the form; otherwise the dialog closes.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import { FRAME_RATES, type Quality } from '../../../../../shared/export/animated/settings.ts'
import { intlLocale, tp, t as translated } from '../../../../../shared/i18n/index.ts'
import {
  AUTO_PRESET,
  BYTES_PER_MEGABYTE,
  findExportPreset,
  listExportPresets,
  parsePercentageAsFraction,
} from '../../../../../shared/social/index.ts'
import { Button, Checkbox, Dialog, Select, showToast, TextInput, useT } from '../../../../design/index.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import { isAnimated } from '../../../social/board.ts'
import {
  type ExportProgress,
  exportAndSavePosts,
  type PostExportResult,
} from '../../../social/export/export-posts.ts'
import { secLabel } from '../../../social/export/labels.ts'
import {
  carouselSlideIds,
  type ExportOverrides,
  type PostExportPlan,
  planExports,
  updateDetectedCodecs,
} from '../../../social/export/plan-export.ts'
import { readPost } from '../../../social/post-data.ts'
import { PostThumbnail } from '../alone/PostList.tsx'
import './export.css'

/** Describes a planned file in one line: its size, format, quality and maximum file size. */
function describePlan(plan: PostExportPlan): string {
  const { width, height, still, animated, slides, codec, fps, bitrate = 0, durationSec, maxBytes } = plan
  const parts = [`${width} × ${height}`]
  if (still) {
    const { imageType = '', quality } = still
    parts.push(imageType === 'JPEG' ? `JPEG ${quality?.toLocaleString(intlLocale())}` : imageType)
    if (imageType === 'PDF') parts.push(tp(slides.length, '{n} page', '{n} pages'))
  }
  if (animated) {
    // The bit rate is in bits per second: 8,000,000 is shown as 8.0 Mbps in English.
    const rate = (bitrate / 1_000_000).toLocaleString(intlLocale(), {
      minimumFractionDigits: 1,
      maximumFractionDigits: 1,
    })
    parts.push(animated.format === 'WEBM' ? 'WebM' : 'MP4', codec ?? '', `${fps} fps`, `${rate} Mbps`)
    // Compared with undefined, so that a duration of 0 is still shown.
    if (durationSec !== undefined) parts.push(secLabel(durationSec))
  }
  if (maxBytes) parts.push(`≤ ${Math.round(maxBytes / BYTES_PER_MEGABYTE)} MB`)
  // An unknown codec or image type is an empty string here, which would leave two separators in a
  // row.
  return parts.filter(Boolean).join(' · ')
}

export function ExportPostsDialog() {
  const ids = useUi((ui) => ui.socialExport)
  // Closing unmounts the form, so presets and overrides start empty the next time the dialog
  // opens.
  return ids?.length ? <ExportPostsForm ids={ids} /> : null
}

const QUALITY_LABELS: Readonly<Record<Quality, string>> = { LOW: 'Low', MEDIUM: 'Medium', HIGH: 'High' }

function ExportPostsForm({ ids }: { ids: readonly string[] }) {
  const t = useT()
  const ed = useEditor()
  // Preset ids by post id. A post has no entry until the user chooses a preset for it or for its
  // carousel.
  const [presets, setPresets] = useState<Readonly<Record<string, string>>>({})
  const [overrides, setOverrides] = useState<Readonly<Record<string, ExportOverrides>>>({})
  const [zip, setZip] = useState(true)
  const [progress, setProgress] = useState<ExportProgress | null>(null)
  const [noted, setNoted] = useState<PostExportResult | null>(null)
  // Counts the updates of the detected codecs. It only serves to have the plans made again.
  const [codecs, setCodecs] = useState(0)
  const running = useRef<AbortController | null>(null)
  // The function doesn't read `codecs`, but needs it as a dependency: without it, the plans would
  // keep the codecs from before the detection.
  const plans = useMemo(
    () => planExports(ed, ids, presets, overrides),
    [ed, ids, presets, overrides, codecs, t],
  )
  // Detection runs for each new list of plans with a video. News increases `codecs`, which creates
  // new plans and runs this effect again, until there is no more news. The cleanup makes a late
  // answer for replaced plans count for nothing.
  useEffect(() => {
    let wanted = true
    const isVideo = plans.some(({ animated }) => animated)
    if (isVideo) void updateDetectedCodecs(plans).then((news) => wanted && news && setCodecs((n) => n + 1))
    return () => {
      wanted = false
    }
  }, [plans])
  // stop the export if the dialog disappears, for example because the file is closed
  useEffect(() => () => running.current?.abort(), [])

  const close = () => {
    // Does nothing if no export is running, because `run` clears the ref when it ends.
    running.current?.abort()
    ed.ui.set({ socialExport: null })
    ed.focusCanvas()
  }
  const run = async () => {
    // Kept in a ref so that the Stop button, `close` and the unmount can all reach the running
    // export.
    const end = new AbortController()
    running.current = end
    // The user has already seen these warnings in the rows. A post with one warning here and two
    // in its result is reported afterwards, and one with the same number isn't. Posts are matched
    // by position, so the results have to be in the order of the plans.
    const warned = plans.map(({ warnings }) => warnings.length)
    // Set before the export starts, because `busy` depends on it and disables the fields at once.
    // With 0 frames, no percentage is shown yet.
    setProgress({ index: 0, total: plans.length, name: plans[0]?.name ?? '', frame: 0, frames: 0 })
    try {
      // The ZIP option is on by default, but has no effect on a single plan, for which its
      // checkbox isn't shown either.
      const { saved, result } = await exportAndSavePosts(ed, ids, {
        preset: presets,
        overrides,
        zip: plans.length > 1 && zip,
        onProgress: setProgress,
        signal: end.signal,
      })
      // After a stop, the dialog closes without a message or a list of results.
      if (end.signal.aborted) return close()
      const good = result.posts.filter(({ error }) => !error).length
      if (saved) showToast({ message: tp(good, 'Exported {n} post', 'Exported {n} posts') })
      const isNoted = result.posts.some(
        ({ error, warnings }, i) => error || warnings.length > (warned[i] ?? 0),
      )
      // the user cancelled the choice of a folder, so keep the dialog open to let them try again
      if (!saved && result.files.length) return
      // This is also reached if nothing was saved because no file was produced. The errors of the
      // posts then have to be shown.
      if (isNoted) setNoted(result)
      else close()
    } catch (error) {
      // The dialog stays open with all choices, so the user can start again.
      showToast({ kind: 'error', message: translated((error as Error).message) })
    } finally {
      // Runs after the early returns too. Otherwise, the form would stay disabled when the choice
      // of a folder is cancelled.
      setProgress(null)
      running.current = null
    }
  }
  // Has to stay below all hooks of this component, because React needs the same hooks in each
  // rendering.
  if (noted) return <ExportResultsDialog result={noted} onClose={close} />
  /** Sets the preset of a post. For a carousel, this applies to all slides, because they are exported as one post. */
  const choose = (post: string, preset: string) => {
    // If the post can't be read, the preset is set for this post alone.
    const data = readPost(ed, post)
    const slides = data ? carouselSlideIds(ed, post, data) : [post]
    setPresets({ ...presets, ...Object.fromEntries(slides.map((id) => [id, preset])) })
  }
  const busy = progress !== null
  // While an export runs, the first button only sends the abort signal. The dialog closes later,
  // when `run` continues after the export.
  const footer = (
    <>
      {busy && (
        <span className="social-progress" role="status">
          {progressText(progress)}
        </span>
      )}
      <Button onClick={busy ? () => running.current?.abort() : close}>
        {busy ? t('Stop') : t('Cancel')}
      </Button>
      <Button variant="primary" loading={busy} disabled={!plans.length} onClick={() => void run()}>
        {t('Export')}
      </Button>
    </>
  )
  // A row reports only the field that has changed. It's merged into the post's earlier overrides,
  // so a new frame rate doesn't discard a chosen video quality.
  return (
    <Dialog
      open
      draggable
      size="large"
      title={t('Export posts')}
      closeOnScrim={!busy}
      onClose={close}
      footer={footer}
    >
      <ul className="social-export">
        {plans.map((plan) => (
          <PlanRow
            key={plan.post}
            plan={plan}
            disabled={busy}
            onPreset={(id) => choose(plan.post, id)}
            onChange={(patch) =>
              setOverrides({ ...overrides, [plan.post]: { ...overrides[plan.post], ...patch } })
            }
          />
        ))}
      </ul>
      {plans.length > 1 && (
        <Checkbox label={t('All in one ZIP')} checked={zip} disabled={busy} onChange={setZip} />
      )}
    </Dialog>
  )
}

/**
 * `index` starts at 0, so the first of three posts is shown as 1 of 3. Frame 45 of 180 adds 25%.
 * The check for 0 frames also avoids a division by zero.
 */
function progressText({ index, total, name, frame, frames }: ExportProgress): string {
  const file = translated('{n} of {total}: {name}', { n: index + 1, total, name })
  return frames ? `${file} · ${Math.round((frame / frames) * 100)}%` : file
}

/**
 * Rows keep no choices of their own: they show the plan and report changes to the form.
 */
interface PlanRowProps {
  plan: PostExportPlan
  disabled: boolean
  onPreset: (id: string) => void
  onChange: (patch: ExportOverrides) => void
}

function PlanRow({ plan, disabled, onPreset, onChange }: PlanRowProps) {
  const t = useT()
  const ed = useEditor()
  const offered = useMemo(
    () => listExportPresets(plan.formatId, isAnimated(ed, plan.post)),
    [ed, plan.post, plan.formatId],
  )
  // Adds the file type to the preset's name, and the still format comes first if there is one.
  // Presets that aren't tied to certain formats show their name alone.
  const name = (id: string) => {
    const preset = findExportPreset(id)
    if (!preset) return ''
    const kind = preset.still?.format ?? (preset.animated?.format === 'WEBM' ? 'WebM' : 'MP4')
    return preset.formatIds.length ? `${t(preset.name)} · ${kind}` : t(preset.name)
  }
  return (
    <li>
      <PostThumbnail post={plan.post} asPlaced={plan.still !== undefined} />
      <div className="social-export-what">
        <strong>{plan.name}</strong>
        <small>{describePlan(plan)}</small>
        {plan.warnings.map((warning) => (
          <small key={warning} className="social-warning">
            {warning}
          </small>
        ))}
      </div>
      <div className="social-export-how">
        <Select
          label={t('Preset for {name}', { name: plan.name })}
          disabled={disabled}
          value={plan.auto ? AUTO_PRESET : plan.preset.id}
          options={[
            { value: AUTO_PRESET, label: t('Automatic') },
            '-',
            ...offered.map(({ id }) => ({ value: id, label: name(id) })),
          ]}
          onChange={onPreset}
        />
        <QualityFields plan={plan} disabled={disabled} onChange={onChange} />
      </div>
    </li>
  )
}

function QualityFields({ plan, disabled, onChange }: Omit<PlanRowProps, 'onPreset'>) {
  const t = useT()
  // JPEG files have one quality field, other still images have none, and animated files have a
  // quality level and a frame rate.
  if (plan.still?.imageType === 'JPEG')
    return (
      <TextInput
        label={t('Quality')}
        suffix="%"
        disabled={disabled}
        value={String(Math.round((plan.still.quality ?? 1) * 100))}
        onCommit={(text) => {
          // The field shows a percentage, but plans contain a fraction: 0.8 is shown as 80. Text
          // that can't be parsed gives null and leaves the quality as it was.
          const jpegQuality = parsePercentageAsFraction(text)
          if (jpegQuality !== null) onChange({ jpegQuality })
        }}
      />
    )
  if (!plan.animated) return null
  return (
    <div className="social-pair">
      <Select
        label={t('Quality')}
        disabled={disabled}
        value={plan.animated.quality}
        options={(['LOW', 'MEDIUM', 'HIGH'] as const).map((value) => ({
          value,
          label: t(QUALITY_LABELS[value]),
        }))}
        onChange={(videoQuality) => onChange({ videoQuality: videoQuality as Quality })}
      />
      <Select
        label={t('Frame rate')}
        disabled={disabled}
        value={String(plan.fps)}
        options={FRAME_RATES.map((fps) => ({ value: String(fps), label: `${fps} fps` }))}
        onChange={(fps) => onChange({ fps: Number(fps) })}
      />
    </div>
  )
}

/** Lists the exported posts with their errors and new warnings. It's only shown if there are any. */
function ExportResultsDialog({ result, onClose }: { result: PostExportResult; onClose: () => void }) {
  const t = useT()
  // All posts are listed, including those without problems. An error comes before the warnings,
  // and these include the ones already known before the export.
  return (
    <Dialog
      open
      size="medium"
      title={t('Exported posts')}
      onClose={onClose}
      footer={
        <Button variant="primary" onClick={onClose}>
          {t('Done')}
        </Button>
      }
    >
      <ul className="social-export">
        {result.posts.map(({ post, name, file, warnings, error }) => (
          <li key={post}>
            <PostThumbnail post={post} />
            <div className="social-export-what">
              <strong>{name}</strong>
              <small>{file ?? t('Not exported')}</small>
              {[...(error ? [error] : []), ...warnings].map((text) => (
                <small key={text} className="social-warning" data-error={text === error ? '' : undefined}>
                  {text}
                </small>
              ))}
            </div>
          </li>
        ))}
      </ul>
    </Dialog>
  )
}
