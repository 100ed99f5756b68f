/*
 * Edits how an action moves to its destination. The stored transition type is split into an
 * animation and a direction for the fields and joined again on a change. Easing and duration are
 * linked, because a spring's parameters determine how long it takes: switching to or from a spring
 * sets the duration, and a new duration for a custom spring changes its parameters. Durations are
 * stored in seconds but shown in milliseconds. Easings that the curve editor supports get that
 * editor and a text field, and the others get a preview.
 */
import {
  EASING_LABELS,
  type Easing,
  easingFromData,
  formatCustomEasing,
} from '../../../../../shared/motion/easing.ts'
import { formatCssEasing } from '../../../../../shared/motion/easing-curves.ts'
import { actionKind } from '../../../../../shared/prototype/actions.ts'
import {
  changeSpringDuration,
  easingForCurveEditor,
  easingFunctionFromCurveEditor,
  isSpringType,
  springParametersOf,
  springSettleTime,
} from '../../../../../shared/prototype/transition-easing.ts'
import {
  animationAndDirectionOf,
  listAnimationChoices,
  type TransitionDirection,
  transitionTypeOf,
} from '../../../../../shared/prototype/transitions.ts'
import type {
  EasingType,
  EnginePrototypeAction,
  InteractionType,
} from '../../../../../shared/schema/index.ts'
import {
  type ChangeInfo,
  NumericInput,
  SegmentedControl,
  Select,
  TextInput,
  useT,
} from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { CurveEditor } from '../../../easing/CurveEditor.tsx'
import { convertEasing, parseEasingText } from '../../../easing/curve.ts'
import { Row } from '../PanelRows.tsx'
import { TransitionPreview } from './TransitionPreview.tsx'
import type { WriteValue } from './TriggerSettings.tsx'

/**
 * Order of the menu, in which '-' is a separator. A stored type without an entry needs a mapping
 * in `AnimationEditor`, as 'IN_CUBIC' has.
 */
const EASINGS: readonly (EasingType | '-')[] = [
  'LINEAR',
  'EASE_IN',
  'OUT_CUBIC',
  'INOUT_CUBIC',
  'IN_BACK_CUBIC',
  'OUT_BACK_CUBIC',
  'INOUT_BACK_CUBIC',
  '-',
  'GENTLE_SPRING',
  'SPRING_PRESET_ONE',
  'SPRING_PRESET_TWO',
  'SPRING_PRESET_THREE',
  '-',
  'CUSTOM_CUBIC',
  'CUSTOM_SPRING',
]

/**
 * Upper limit of the duration field, which is stored as 10 seconds.
 */
const MAX_DURATION_MS = 10_000
/** Default duration of transitions in seconds, except for springs, which have their own. */
const DEFAULT_SECONDS = 0.3

/**
 * Returns the curve with which a new custom easing starts. It resembles the action's current easing. Null if `type`
 * isn't a custom easing.
 */
function initialCustomEasing(
  type: EasingType,
  { easingType = 'OUT_CUBIC', easingFunction }: EnginePrototypeAction,
) {
  if (type !== 'CUSTOM_CUBIC' && type !== 'CUSTOM_SPRING') return null
  // Uses the action's own numbers if its easing can be edited as a curve, and otherwise the
  // standard curve of its type.
  const before = easingForCurveEditor(easingType, easingFunction) ?? easingFromData({ easingType })
  // Here `easingFromData` only translates the stored type into the name that `convertEasing`
  // takes. The shape comes from `before`.
  return easingFunctionFromCurveEditor(convertEasing(easingFromData({ easingType: type }).type, before))
}

/**
 * Returns the action with another easing. A change to or from a spring also sets the duration, because a spring
 * determines how long it takes.
 */
function changeEasingType(action: EnginePrototypeAction, newType: EasingType): EnginePrototypeAction {
  // The old numbers belong to the old easing, so they are dropped. A preset ends up without
  // `easingFunction`, while a custom easing gets new numbers.
  const { easingFunction: _, ...rest } = action
  // Gets the original `action` and not `rest`, because the new curve is derived from the numbers
  // that were just dropped.
  const numbers = initialCustomEasing(newType, action)
  const next = { ...rest, easingType: newType, ...(numbers && { easingFunction: numbers }) }
  // The duration is calculated from the new numbers, so it fits the spring that is stored with it.
  // Presets have no numbers, hence the empty list.
  if (isSpringType(newType))
    return { ...next, transitionDuration: springSettleTime(springParametersOf(newType, numbers ?? [])) }
  // Going from a spring to a plain curve sets 0.3 seconds. Between two plain curves the duration
  // stays, so 'LINEAR' with 0.5 seconds becomes 'EASE_IN' with 0.5 seconds.
  return isSpringType(action.easingType) ? { ...next, transitionDuration: DEFAULT_SECONDS } : next
}

interface Props {
  action: EnginePrototypeAction
  /**
   * Decides, together with the kind of the action, which animations are listed.
   */
  trigger: InteractionType
  onChange: WriteValue<EnginePrototypeAction>
}

/** Settings for the transition to the next screen: its animation, direction, easing and duration. */
export function AnimationEditor({ action, trigger, onChange }: Props) {
  const t = useT()
  const ed = useEditor()
  const { animation, direction } = animationAndDirectionOf(action.transitionType)
  // 'IN_CUBIC' has no entry in the menu, so it is shown as 'EASE_IN'. This affects only the
  // display and the calculations here; the stored type stays until the user picks another easing.
  const easing = action.easingType === 'IN_CUBIC' ? 'EASE_IN' : (action.easingType ?? 'OUT_CUBIC')
  // These three animations have no direction, so its row is hidden. `direction` is still passed on
  // when the user chooses another animation.
  const directed = !['INSTANT', 'DISSOLVE', 'SMART_ANIMATE'].includes(animation)
  const numbers = action.easingFunction ?? []
  const curve = easingForCurveEditor(easing, numbers)
  // During a drag, `info.final` tells the last change from those before it. The text field calls
  // this without `info`.
  const setCurve = (next: Easing, info?: ChangeInfo) =>
    onChange({ ...action, easingFunction: easingFunctionFromCurveEditor(next, numbers) }, 'Edit easing', info)
  // Typing 450 in the field arrives here as 0.45. A custom spring gets new parameters to match,
  // while other easings, including the preset springs, keep theirs. A stored duration of 0 counts
  // as missing and is shown as 300 ms.
  const setDuration = (seconds: number) => ({
    ...action,
    transitionDuration: seconds,
    ...(easing === 'CUSTOM_SPRING' && {
      easingFunction: [...changeSpringDuration(springParametersOf(easing, numbers), seconds)],
    }),
  })
  return (
    <>
      <Row label={t('Animation')}>
        <Select
          label={t('Animation')}
          value={animation}
          options={listAnimationChoices(actionKind(action), trigger).map((each) => ({
            ...each,
            label: t(each.label),
          }))}
          onChange={(next) =>
            onChange({ ...action, transitionType: transitionTypeOf(next, direction) }, 'Edit animation')
          }
        />
      </Row>
      {directed && (
        <Row label={t('Direction')}>
          <SegmentedControl<TransitionDirection>
            label={t('Direction')}
            fullWidth
            value={direction}
            options={[
              { value: 'LEFT', icon: '24.arrow.left', tooltip: t('Left') },
              { value: 'RIGHT', icon: '24.arrow.right', tooltip: t('Right') },
              { value: 'UP', icon: '24.arrow.up', tooltip: t('Up') },
              { value: 'DOWN', icon: '24.arrow.down', tooltip: t('Down') },
            ]}
            onChange={(next) =>
              onChange({ ...action, transitionType: transitionTypeOf(animation, next) }, 'Edit direction')
            }
          />
        </Row>
      )}
      {animation !== 'INSTANT' && (
        <>
          <Row label={t('Easing')}>
            <Select<EasingType>
              label={t('Easing')}
              value={easing}
              options={EASINGS.map((value) =>
                value === '-'
                  ? value
                  : { value, label: t(EASING_LABELS[easingFromData({ easingType: value }).type]) },
              )}
              onChange={(type) => onChange(changeEasingType(action, type), 'Edit easing')}
            />
          </Row>
          {!curve && (
            <TransitionPreview
              animation={animation}
              direction={direction}
              timing={formatCssEasing(easingFromData({ easingType: easing }))}
              duration={action.transitionDuration || DEFAULT_SECONDS}
            />
          )}
          {curve && (
            <>
              <CurveEditor
                easing={curve}
                editable
                onChange={(next, final) => setCurve(next, { final, source: 'drag' })}
              />
              <Row label={curve.type === 'CUSTOM_SPRING' ? t('Bounce') : t('Curve')}>
                <TextInput
                  label={curve.type === 'CUSTOM_SPRING' ? t('Bounce') : t('Curve')}
                  value={formatCustomEasing(curve) ?? ''}
                  onCommit={(text) => {
                    // Text that can't be parsed leaves the curve as it is. Text equal to the
                    // formatted curve is skipped too, so committing an untouched field doesn't
                    // replace the curve with its formatted version.
                    const typed = parseEasingText(curve, text)
                    if (typed && text !== formatCustomEasing(curve)) setCurve(typed)
                  }}
                />
              </Row>
            </>
          )}
          <Row label={t('Duration')}>
            <NumericInput
              label={t('Duration')}
              unit="ms"
              prefix="24.timer"
              min={1}
              max={MAX_DURATION_MS}
              precision={0}
              value={Math.round((action.transitionDuration || DEFAULT_SECONDS) * 1000)}
              onChange={(value, info) => onChange(setDuration(value / 1000), 'Edit duration', info)}
              onCancel={() => ed.cancelEdit()}
            />
          </Row>
        </>
      )}
    </>
  )
}
