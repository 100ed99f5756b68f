/*
 * Shows and edits the animation export settings of the frames that animate the selection, and runs
 * the export. The selected layers are first resolved to their timeline roots, and the first root
 * supplies the settings on display. An edit is written to all of the roots, while an export reads
 * each root's own stored setting. The section renders nothing when no root is found.
 */
import { useMemo, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  ANIMATED_FORMATS,
  type AnimatedSettings,
  animatedLabel,
  DEFAULT_ANIMATED,
  FRAME_RATES,
  parseAnimatedSetting,
  toStoredSetting,
} from '../../../../shared/export/animated/settings.ts'
import { exportSizeText, QUALITY_LEVELS } from '../../../../shared/export/setting-labels.ts'
import { parseExportSize } from '../../../../shared/export/settings.ts'
import {
  Button,
  Checkbox,
  PanelSection,
  PropertyGrid,
  PropertyRow,
  Select,
  TextInput,
  useT,
} from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useNodes } from '../../controller/hooks.ts'
import { exportAnimated } from '../../export/animated/run.ts'
import { exitToCanvas } from '../handlers.ts'
import { idsOf } from '../mixed.ts'
import { animationExportSetting, writeAnimationSetting } from './settings.ts'

/** Returns the ids of the frames whose timelines animate the given layers. */
function timelineRootsOf(ed: EditorController, refs: readonly string[]): string[] {
  // A layer without a timeline gives undefined here and is dropped in the next step.
  const found = refs.map((ref) => ed.engine.motionTimeline(ref)?.root)
  // Layers animated by the same frame share a root, so the set keeps it once, in order of first
  // appearance: A, A, undefined, B becomes A, B.
  return [...new Set(found.filter((root) => root !== undefined))]
}

/** Section for exporting the selection's timelines as videos or other animations. */
export function AnimationExportSection({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  // A destroyed engine isn't asked for timelines; the list is empty instead.
  const designs = useMemo(() => (ed.engine.destroyed ? [] : timelineRootsOf(ed, refs)), [ed, refs])
  const roots = useNodes(designs).filter((node) => node !== null)
  const [busy, setBusy] = useState(false)
  const first = roots[0]
  // Must stay below the hook calls, because React needs the same hooks to run on every render.
  if (!first) return null
  const entry = animationExportSetting(first)
  const settings = entry ? parseAnimatedSetting(entry) : DEFAULT_ANIMATED
  // Merges the changed fields into the displayed settings and writes the complete result to all
  // roots. With several roots, changing just the format therefore also gives the others the first
  // root's size, frame rate and remaining settings.
  const change = (fields: Partial<AnimatedSettings>) =>
    writeAnimationSetting(ed, designs, toStoredSetting({ ...settings, ...fields }))
  const { format } = settings
  // Decides whether the quality field and its label appear.
  const isVideo = format === 'MP4' || format === 'WEBM'

  const run = async () => {
    setBusy(true)
    const jobs = roots.map((node) => {
      const own = animationExportSetting(node)
      // A root with a stored setting exports with that one, even if it differs from what is
      // displayed. A root without one uses the displayed settings.
      return { root: node.guid, name: node.name ?? '', settings: own ? parseAnimatedSetting(own) : settings }
    })
    // Ends the button's loading state whether the export succeeds or fails.
    await exportAnimated(ed, jobs).finally(() => setBusy(false))
  }
  return (
    <PanelSection title={t('Export animation')}>
      <PropertyGrid labels>
        <PropertyRow labels={[t('Format'), t('Size')]}>
          <Select
            label={t('Animation format')}
            value={format}
            options={ANIMATED_FORMATS.map((value) => ({ value, label: animatedLabel(value) }))}
            onChange={(next) => change({ format: next })}
          />
          <TextInput
            label={t('Animation size')}
            value={exportSizeText({ constraint: settings.size })}
            onCommit={(text) => {
              const size = parseExportSize(text)
              // Text that can't be parsed as a size writes nothing, so the stored size stays as it
              // was.
              if (size) change({ size })
            }}
            onExit={exitToCanvas(ed)}
          />
        </PropertyRow>
        <PropertyRow labels={[t('Frames per second'), isVideo ? t('Quality') : '']}>
          <Select
            label={t('Frames per second')}
            value={String(settings.fps)}
            options={FRAME_RATES.map((fps) => ({ value: String(fps), label: String(fps) }))}
            onChange={(fps) => change({ fps: Number(fps) })}
          />
          {isVideo && (
            <Select
              label={t('Video quality')}
              value={settings.quality}
              options={QUALITY_LEVELS.map(({ value, label }) => ({ value, label: t(label) }))}
              onChange={(quality) => change({ quality })}
            />
          )}
          {format === 'GIF' && (
            <Checkbox
              tone="panel"
              label={t('Loop')}
              checked={settings.loop}
              onChange={(loop) => change({ loop })}
            />
          )}
        </PropertyRow>
      </PropertyGrid>
      <div className="export-run">
        <Button fullWidth loading={busy} onClick={() => void run()}>
          <span className="export-name">
            {roots.length === 1
              ? t('Export {name}', { name: first.name ?? '' })
              : t('Export {n} animations', { n: roots.length })}
          </span>
        </Button>
      </div>
    </PanelSection>
  )
}
