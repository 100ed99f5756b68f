/*
 * Edits the volume and mute state of one audio clip, or lets the user choose files to add. The
 * timeline's model supplies the clip and the host's state says which one is selected, so the
 * section keeps no copy of either. Changes go through one helper that writes to the host, and
 * selecting a newly added clip is what turns the add button into settings.
 */
import { useRef } from 'react'
import {
  type ChangeInfo,
  Checkbox,
  IconButton,
  NumericInput,
  PanelSection,
  PropertyGrid,
  PropertyRow,
  Slider,
  useT,
} from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { AUDIO_TYPES } from '../../../timeline/audio/import-sounds.ts'
import { motionHostOf } from '../../../timeline/motion-host.ts'
import { addAudioFiles } from '../timeline/TimelinePanel.tsx'
import { useMotionUiState, useTimelineModel } from './motion-hooks.ts'

/**
 * Settings of the audio clip that is selected in the timeline. If none is selected, a button for adding audio files.
 */
export function AudioSection() {
  const t = useT()
  const ed = useEditor()
  const host = motionHostOf(ed)
  const model = useTimelineModel()
  const { selectedAudio } = useMotionUiState()
  const chooser = useRef<HTMLInputElement>(null)
  if (!model) return null
  // Undefined if nothing is selected or the selected clip no longer exists; both lead to the add
  // button.
  const clip = model.audio.find(({ id }) => id === selectedAudio)
  // Only called by controls that are rendered when there is a clip, so `clip?.id` is set by then.
  // `final` says whether the change is complete or more of the same drag may follow.
  const edit = (fields: Record<string, unknown>, info: Pick<ChangeInfo, 'final'>) =>
    host.edit('Edit audio', info.final, () =>
      host.run('MOTION_SET_AUDIO', { root: model.root, edits: [{ id: clip?.id, ...fields }] }),
    )
  // The controls work in percent, the document stores a fraction: 35 becomes 0.35, and 150 is
  // limited to 100 and stored as 1.
  const setVolume = (percent: number, info: ChangeInfo) =>
    edit({ volume: Math.min(100, Math.max(0, percent)) / 100 }, info)
  // Shared by the slider and the number field, so both have the same range and show the same
  // rounded value. A stored 0.354 appears as 35.
  const volume = {
    label: t('Volume'),
    min: 0,
    max: 100,
    value: Math.round((clip?.volume ?? 1) * 100),
    disabled: clip?.mute,
    onChange: setVolume,
    onCancel: () => ed.cancelEdit(),
  }
  return (
    <PanelSection
      title={t('Audio')}
      empty={!clip}
      actions={
        !clip && (
          <>
            <IconButton
              icon="24.plus.small"
              label={t('Add audio')}
              onClick={() => chooser.current?.click()}
            />
            <input
              ref={chooser}
              type="file"
              hidden
              multiple
              accept={AUDIO_TYPES}
              aria-label={t('Add audio')}
              onChange={async ({ currentTarget: input }) => {
                // Has to be read before the reset below, which also empties the input's list of
                // files.
                const files = [...(input.files ?? [])]
                // reset the field, because choosing the same file again wouldn't trigger a `change` event otherwise
                input.value = ''
                // The files are added at the playhead's time. The last one is then selected; if
                // none could be added, the selection stays as it is.
                const added = await addAudioFiles(ed, files, model.root, host.playhead.get().timeUs)
                if (added.length) host.set({ selectedAudio: added.at(-1) })
              }}
            />
          </>
        )
      }
    >
      {clip && (
        <PropertyGrid labels>
          <PropertyRow label={t('Volume')}>
            <Slider {...volume} step={1} />
            <NumericInput {...volume} unit="%" precision={0} />
          </PropertyRow>
          <PropertyRow span={2}>
            <Checkbox
              label={t('Mute audio')}
              checked={clip.mute}
              onChange={(mute) => edit({ mute }, { final: true })}
            />
          </PropertyRow>
        </PropertyGrid>
      )}
    </PanelSection>
  )
}
