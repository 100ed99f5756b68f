/*
 * Sections for the prototype settings of the selected layers: video playback, text input and
 * cursor. Each shows the value that the layers have in common, or a mixed state. Video and text
 * input settings are objects with several fields, so a change is merged into each layer's own
 * object and the layers keep their other differences. The cursor is a single value and is written
 * to all layers at once.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import type { PrototypeTextInput, VideoPlayback } from '../../../../shared/schema/index.ts'
import {
  Checkbox,
  IconButton,
  isMixed,
  MIXED,
  PanelSection,
  Select,
  TextInput,
  ToggleIconButton,
  useT,
} from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { exitToCanvas, type Fields, readLayers } from '../../panel/handlers.ts'
import { commonValue, idsOf } from '../../panel/mixed.ts'
import { PROTOTYPE_CURSORS, TEXT_INPUT_TYPES } from './options.ts'
import { PanelRows, Row } from './PanelRows.tsx'

interface Props {
  layers: readonly NodeRecord[]
}

/**
 * Returns a function that changes all layers as one undo step. Its parameter `fields` returns the new values for each
 * layer.
 */
function useWriteToEachLayer({ layers }: Props) {
  const ed = useEditor()
  return (label: string, fields: (node: NodeRecord) => Fields) =>
    ed.batch(label, () => {
      // The layers are read again when the change happens, so `fields` merges into their current
      // values and not into those of the last render.
      for (const node of readLayers(ed, idsOf(layers))) ed.engine.setProps([node.guid], fields(node))
    })
}

export function VideoSection({ layers }: Props) {
  const t = useT()
  const each = useWriteToEachLayer({ layers })
  // A missing setting counts as off, so a layer without `videoPlayback` and one with the flag set
  // to false aren't mixed.
  const value = (name: 'autoplay' | 'mediaLoop' | 'muted') =>
    commonValue(layers, ({ videoPlayback }) => videoPlayback?.[name] === true) ?? false
  // The order of the spreads matters: defaults first, then the layer's own settings, then the
  // change. Turning on autoplay for a layer without settings stores `autoplay: true` and false for
  // the other two.
  const write = (change: VideoPlayback, label: string) =>
    each(label, ({ videoPlayback }) => ({
      videoPlayback: { autoplay: false, mediaLoop: false, muted: false, ...videoPlayback, ...change },
    }))
  // The button stands for sound, the opposite of the stored flag. A mixed value is sorted out
  // before negating, because `!` would turn it into a plain boolean.
  const muted = value('muted')
  return (
    <PanelSection title={t('Video')}>
      <PanelRows>
        <div className="prototype-video">
          <Checkbox
            label={t('Autoplay')}
            checked={value('autoplay')}
            onChange={(autoplay) => write({ autoplay }, 'Video autoplay')}
          />
          <ToggleIconButton
            icon="24.redo"
            label={t('Loop')}
            pressed={value('mediaLoop')}
            onPressedChange={(mediaLoop) => write({ mediaLoop }, 'Video loop')}
          />
          <ToggleIconButton
            icon="24.volume"
            label={muted === true ? t('Sound off') : t('Sound on')}
            pressed={isMixed(muted) ? MIXED : !muted}
            onPressedChange={(sound) => write({ muted: !sound }, 'Video sound')}
          />
        </div>
      </PanelRows>
    </PanelSection>
  )
}

export function TextInputSection({ layers }: Props) {
  const t = useT()
  const ed = useEditor()
  const each = useWriteToEachLayer({ layers })
  // The type is 'TEXT' unless the layer or the change has another. An empty change is therefore
  // enough to add a text input, and editing a field while only some layers have one gives it to
  // the rest too.
  const write = (change: PrototypeTextInput, label: string) =>
    each(label, ({ prototypeTextInput }) => ({
      prototypeTextInput: { type: 'TEXT', ...prototypeTextInput, ...change },
    }))
  const any = layers.some(({ prototypeTextInput }) => prototypeTextInput)
  // 0 stands for no limit here, although the stored value is then undefined. This lets layers
  // without a limit be compared with the others.
  const length = commonValue(layers, ({ prototypeTextInput }) => prototypeTextInput?.maxLength ?? 0)
  // Takes the typed text as a whole number: '12.7' becomes 12, while '-5' and an empty text become
  // 0, which removes the limit.
  const setLength = (text: string) => {
    const typed = Math.max(0, Math.trunc(Number(text.trim())))
    // Text that isn't a number gives NaN and is ignored. The field is empty while the lengths are
    // mixed, so without the last check, leaving it untouched would remove the limit from every
    // layer.
    if (!Number.isFinite(typed) || typed === length || (isMixed(length) && !text.trim())) return
    // The explicit undefined is needed: it overrides the stored length when the objects are
    // merged, whereas leaving the field out would keep it.
    write({ maxLength: typed || undefined }, 'Text input max length')
  }
  return (
    <PanelSection
      title={t('Text input')}
      empty={!any}
      actions={
        any ? (
          <IconButton
            icon="24.minus.small"
            label={t('Remove text input')}
            onClick={() => each('Remove text input', () => ({ prototypeTextInput: null }))}
          />
        ) : (
          <IconButton
            icon="24.plus.small"
            label={t('Add text input')}
            onClick={() => write({}, 'Add text input')}
          />
        )
      }
    >
      {any && (
        <PanelRows>
          <Row label={t('Type')}>
            <Select
              label={t('Text input type')}
              value={commonValue(layers, ({ prototypeTextInput }) => prototypeTextInput?.type ?? 'TEXT')}
              options={TEXT_INPUT_TYPES.map(({ value, label }) => ({ value, label: t(label) }))}
              onChange={(type) => write({ type }, 'Text input type')}
            />
          </Row>
          <Row label={t('Max length')}>
            <TextInput
              label={t('Max length')}
              value={isMixed(length) || !length ? '' : String(length)}
              placeholder={isMixed(length) ? t('Mixed') : t('No limit')}
              onCommit={setLength}
              onExit={exitToCanvas(ed)}
            />
          </Row>
        </PanelRows>
      )}
    </PanelSection>
  )
}

/**
 * 'AUTO' exists only in the select. It is stored as null, and a layer without a cursor is shown as
 * 'AUTO'.
 */
export function CursorSection({ layers }: Props) {
  const t = useT()
  const ed = useEditor()
  return (
    <PanelSection title={t('Cursor')}>
      <PanelRows>
        <Select
          label={t('Cursor')}
          value={commonValue(layers, ({ prototypeCursor }) => prototypeCursor ?? 'AUTO')}
          options={PROTOTYPE_CURSORS.map(({ value, label }) => ({ value, label: t(label) }))}
          onChange={(cursor) =>
            ed.setProps(
              idsOf(layers),
              { prototypeCursor: cursor === 'AUTO' ? null : cursor },
              'Prototype cursor',
            )
          }
        />
      </PanelRows>
    </PanelSection>
  )
}
