/*
 * Renders the fields of a single action: its kind, and below it the rows which that kind needs.
 * The fields hand a new action to `onChange` and keep no copy of their own, so the rows follow
 * when the changed action comes back as a prop. Overlay settings are the exception, because they
 * are written directly to the overlay's frame through the editor. The possible destinations are
 * looked up from the layer that has the interaction.
 */
import { type ReactNode, useMemo, useState } from 'react'
import {
  type ActionKind,
  actionKind,
  actionKindMenuEntries,
  createActionOfKind,
  isVideoAction,
  type PendingKind,
  takesDestination,
  VIDEO_ACTION_CHOICES,
} from '../../../../../shared/prototype/actions.ts'
import { formatMediaTime, parseMediaTime } from '../../../../../shared/prototype/video-time.ts'
import type {
  EnginePrototypeAction,
  InteractionType,
  MediaAction,
} from '../../../../../shared/schema/index.ts'
import { Checkbox, Icon, NumericInput, Select, TextInput, useT } from '../../../../design/index.ts'
import { useEditor, useNodes } from '../../../controller/hooks.ts'
import { useActionDestinations, variantDestinations, videoDestinations } from '../destinations.ts'
import { CLOSE_ON_OUTSIDE_CLICK, OVERLAY_POSITIONS } from '../options.ts'
import { Row } from '../PanelRows.tsx'
import { AnimationEditor } from './AnimationEditor.tsx'
import { ConditionFields } from './ConditionFields.tsx'
import { toSelectOptions } from './choices.ts'
import type { WriteValue } from './TriggerSettings.tsx'
import { SetVariableModeSettings, SetVariableSettings } from './VariableRows.tsx'

interface Props {
  /** Id of the layer that has the interaction. */
  source: string
  action: EnginePrototypeAction
  /**
   * Passed on to `AnimationEditor`, which uses it to list the available animations.
   */
  trigger: InteractionType
  /** Whether the action can be changed into a conditional. Actions in the branches of a conditional can't. */
  conditional: boolean
  /**
   * Gets the whole new action, then optionally a label for the edit and, from number fields and
   * curves, details about the change in progress.
   */
  onChange: WriteValue<EnginePrototypeAction>
}

/**
 * Selected if the action has no destination, or if it leads to a layer that isn't in the list.
 */
const NO_DESTINATION = ''

/** The settings of one action, such as its type, its destination and its animation. */
export function ActionEditor({ source, action, trigger, conditional, onChange }: Props) {
  const t = useT()
  const ed = useEditor()
  const kind = actionKind(action)
  // True if the layer or one of its ancestors belongs to a component set that has variants. The
  // lookup walks up the ancestors and reads from the engine, so it is memoized instead of running
  // on each render.
  const changeTo = useMemo(() => variantDestinations(ed, source).length > 0, [ed, source])
  // This search reads all layers of the screen, so it is memoized too. The menu below also keeps
  // the kind that the action already has: a video action stays listed when the screen has no
  // videos, and so does a conditional inside a branch.
  const hasVideos = useMemo(() => videoDestinations(ed, source).length > 0, [ed, source])
  // Kinds that aren't listed here, such as 'URL' and the video kinds, get no animation settings. A
  // new kind with a transition has to be added.
  const animated = ['NAVIGATE', 'CHANGE_TO', 'BACK', 'SCROLL_TO', 'OVERLAY', 'SWAP', 'CLOSE'].includes(kind)
  return (
    <>
      <Row label={t('Action')}>
        <Select<ActionKind | PendingKind>
          label={t('Action')}
          value={kind}
          options={toSelectOptions(
            actionKindMenuEntries({
              changeTo,
              conditional: conditional || kind === 'CONDITIONAL',
              video: hasVideos || isVideoAction(kind),
            }),
          )}
          onChange={(next) => {
            // The two animation kinds can be in the menu, but choosing them changes nothing.
            // Choosing the current kind again is ignored as well, because it would rebuild the
            // action and cause a needless edit.
            if (next !== 'ANIMATION_PLAY' && next !== 'ANIMATION_PLAYHEAD' && next !== kind)
              onChange(createActionOfKind(next, action), 'Edit action')
          }}
        />
      </Row>
      {takesDestination(kind) && (
        <DestinationRow source={source} kind={kind} action={action} onChange={onChange} />
      )}
      {isVideoAction(kind) && (
        <>
          <DestinationRow source={source} kind={kind} action={action} onChange={onChange} />
          <VideoActionSettings action={action} onChange={onChange} />
        </>
      )}
      {kind === 'URL' && (
        <Row label={t('Link')}>
          <TextInput
            label={t('Link')}
            placeholder="https://"
            value={action.connectionURL ?? ''}
            onCommit={(text) => {
              // Trimmed before the comparison, so adding just a space at the end causes no edit. A
              // missing link compares like an empty one, so committing an untouched field causes
              // none either.
              const connectionURL = text.trim()
              if (connectionURL !== (action.connectionURL ?? ''))
                onChange({ ...action, connectionURL }, 'Edit link')
            }}
          />
        </Row>
      )}
      {kind === 'CONDITIONAL' && <ConditionFields action={action} onChange={onChange} />}
      {kind === 'SET_VARIABLE' && <SetVariableSettings action={action} onChange={onChange} />}
      {kind === 'SET_VARIABLE_MODE' && <SetVariableModeSettings action={action} onChange={onChange} />}
      {(kind === 'OVERLAY' || kind === 'SWAP') && action.transitionNodeID && (
        <OverlaySettings overlay={action.transitionNodeID} />
      )}
      {animated && <AnimationEditor action={action} trigger={trigger} onChange={onChange} />}
      {(kind === 'NAVIGATE' || kind === 'CHANGE_TO') && (
        <TransitionStateOptions action={action} onChange={onChange} />
      )}
    </>
  )
}

type RowsProps = Pick<Props, 'action' | 'onChange'>

function DestinationRow({
  source,
  kind,
  action,
  onChange,
}: RowsProps & { source: string; kind: ActionKind }) {
  const t = useT()
  const destinations = useActionDestinations(source, kind)
  const { transitionNodeID } = action
  // False without a destination, but also for one that isn't listed, such as a screen on another
  // page.
  const known = destinations.some(({ value }) => value === transitionNodeID)
  // Reads the layer only in that second case, so that the field can show its name in place of
  // 'None'. Otherwise the hook gets an empty list, because hooks can't be skipped.
  const [elsewhere] = useNodes(transitionNodeID && !known ? [transitionNodeID] : [])
  const label = isVideoAction(kind) ? t('Video') : kind === 'CHANGE_TO' ? t('Variant') : t('Destination')
  return (
    <Row label={label}>
      <Select
        label={label}
        value={known ? transitionNodeID! : NO_DESTINATION}
        options={[
          { value: NO_DESTINATION, label: elsewhere?.name || t('None') },
          ...(destinations.length > 0 ? (['-'] as const) : []),
          ...destinations.map(({ value, label: name }) => ({ value, label: name || t('Frame') })),
        ]}
        onChange={(next) => {
          // Both fields are removed first. Choosing 'None' then leaves no `transitionNodeID` key
          // at all, and choosing a layer leaves no old link next to the new destination.
          const { transitionNodeID: _, connectionURL: __, ...rest } = action
          onChange(next ? { ...rest, transitionNodeID: next } : rest, 'Edit destination')
        }}
      />
    </Row>
  )
}

function VideoActionSettings({ action, onChange }: RowsProps) {
  const t = useT()
  const ed = useEditor()
  const kind = actionKind(action)
  // Narrows the type of `kind` for the lookup below. `ActionEditor` renders this component for
  // video kinds only. The check comes after the hooks so that their order stays the same.
  if (!isVideoAction(kind)) return null
  // A kind with a single choice gets no row for it. If the action has no `mediaAction`, the first
  // choice is shown, so the order of this list decides what appears as the default.
  const choices = VIDEO_ACTION_CHOICES[kind]
  return (
    <>
      {choices.length > 1 && (
        <Row label={t('Does')}>
          <Select<MediaAction>
            label={t('Does')}
            value={action.mediaAction ?? choices[0]!.value}
            options={choices.map(({ value, label }) => ({ value, label: t(label) }))}
            onChange={(mediaAction) => onChange({ ...action, mediaAction })}
          />
        </Row>
      )}
      {kind === 'VIDEO_SET_TIME' && (
        <Row label={t('Time')}>
          <TextInput
            label={t('Time')}
            value={formatMediaTime(action.mediaSkipToTime ?? 0)}
            onCommit={(text) => {
              // Text that isn't a time gives null and leaves the action as it is. A missing time
              // is shown as 0 but isn't equal to 0, so committing 0 then stores it.
              const time = parseMediaTime(text)
              if (time !== null && time !== action.mediaSkipToTime)
                onChange({ ...action, mediaSkipToTime: time })
            }}
          />
        </Row>
      )}
      {kind === 'VIDEO_JUMP' && (
        <Row label={t('Seconds')}>
          <NumericInput
            label={t('Seconds')}
            min={0}
            value={action.mediaSkipByAmount ?? 5}
            onChange={(value, info) => onChange({ ...action, mediaSkipByAmount: value }, undefined, info)}
            onCancel={() => ed.cancelEdit()}
          />
        </Row>
      )}
    </>
  )
}

/**
 * Settings for the position and background of an overlay. They are stored in the overlay's frame, so they apply to all
 * actions that open it.
 */
function OverlaySettings({ overlay }: { overlay: string }) {
  const t = useT()
  const ed = useEditor()
  const [node] = useNodes([overlay])
  // The id comes from the action, which doesn't guarantee that the frame exists. Without the frame
  // there is nowhere to store the settings.
  if (!node) return null
  // Writes to the overlay's frame and not to the action. Null stands for the default of each
  // setting: a centered position, no closing on an outside click and no background.
  const set = (fields: Parameters<typeof ed.setProps>[1], label: string) =>
    ed.setProps([overlay], fields, label)
  // Only a solid color counts as a background. Turning the checkbox on stores black with an alpha
  // of 0.25, and turning it off removes the whole appearance, including any other color it had.
  const backdrop = node.overlayBackgroundAppearance?.backgroundType === 'SOLID_COLOR'
  return (
    <>
      <Row label={t('Position')}>
        <Select
          label={t('Overlay position')}
          value={node.overlayPositionType ?? 'CENTER'}
          options={OVERLAY_POSITIONS.map(({ value, label }) => ({ value, label: t(label) }))}
          onChange={(value) =>
            set({ overlayPositionType: value === 'CENTER' ? null : value }, 'Overlay position')
          }
        />
      </Row>
      <Checkbox
        label={t('Close when clicking outside')}
        checked={node.overlayBackgroundInteraction === CLOSE_ON_OUTSIDE_CLICK}
        onChange={(on) =>
          set({ overlayBackgroundInteraction: on ? CLOSE_ON_OUTSIDE_CLICK : null }, 'Close overlay outside')
        }
      />
      <Checkbox
        label={t('Add background behind overlay')}
        checked={backdrop}
        onChange={(on) =>
          set(
            {
              overlayBackgroundAppearance: on
                ? { backgroundType: 'SOLID_COLOR', backgroundColor: { r: 0, g: 0, b: 0, a: 0.25 } }
                : null,
            },
            'Overlay background',
          )
        }
      />
    </>
  )
}

/** Settings for what the next screen keeps or resets, such as scroll positions. */
function TransitionStateOptions({ action, onChange }: RowsProps) {
  const t = useT()
  // A missing flag shows as off. Turning a flag off stores false and keeps the key, and the other
  // flags are copied unchanged.
  const flag = (name: StateFlag, label: string): ReactNode => (
    <Checkbox
      key={name}
      label={label}
      checked={action[name] === true}
      onChange={(on) => onChange({ ...action, [name]: on })}
    />
  )
  return (
    <CollapsibleStateSection>
      {flag('transitionPreserveScroll', t('Keep scroll position'))}
      {flag('transitionResetScrollPosition', t('Reset scroll position'))}
      {flag('transitionResetInteractiveComponents', t('Reset component state'))}
      {flag('transitionResetVideoPosition', t('Reset videos'))}
    </CollapsibleStateSection>
  )
}

/**
 * The fields of an action that `flag` can switch. A new option needs its name here and a call in
 * `TransitionStateOptions`.
 */
type StateFlag =
  | 'transitionPreserveScroll'
  | 'transitionResetScrollPosition'
  | 'transitionResetInteractiveComponents'
  | 'transitionResetVideoPosition'

function CollapsibleStateSection({ children }: { children: ReactNode }) {
  const t = useT()
  // Local to this component, so the section is collapsed again after each mount. Collapsing loses
  // nothing, because the values of the checkboxes are in the action.
  const [open, setOpen] = useState(false)
  return (
    <div className="prototype-state">
      <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
        <Icon name={open ? '16.chevron.down' : '16.chevron.right'} />
        {t('State')}
      </button>
      {open && children}
    </div>
  )
}
