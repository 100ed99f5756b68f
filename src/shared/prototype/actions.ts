import { t } from '../i18n/index.ts'
import type { ConnectionType, EnginePrototypeAction, MediaAction, NavigationType } from '../schema/index.ts'
import { formatMediaTime } from './video-time.ts'

/** The kinds of actions that a prototype's interactions can perform: their labels, menus and default values. */

/**
 * An entry of a menu, or '-' for a separator line. `label` is an English text to translate with `t`; `icon` names an
 * icon of the design system.
 */
export type MenuChoice<Value extends string = string> =
  '-' | { value: Value; label: string; icon: string; disabled?: boolean }

const KINDS = {
  NONE: ['None', '24.minus.small'],
  NAVIGATE: ['Navigate to', '24.arrow.right'],
  CHANGE_TO: ['Change to', '24.component.small'],
  BACK: ['Back', '24.undo'],
  SCROLL_TO: ['Scroll to', '24.arrow.down'],
  URL: ['Open link', '24.external'],
  SET_VARIABLE: ['Set variable', '24.variable.small'],
  SET_VARIABLE_MODE: ['Set variable mode', '24.variable.mode.small'],
  CONDITIONAL: ['Conditional', '24.branch'],
  OVERLAY: ['Open overlay', '24.layer'],
  SWAP: ['Swap overlay', '24.swap'],
  CLOSE: ['Close overlay', '24.close.small'],
  VIDEO_PLAY: ['Play/Pause video', '24.play'],
  VIDEO_SOUND: ['Mute/Unmute video', '24.volume'],
  VIDEO_SET_TIME: ['Set video to time', '24.timer'],
  VIDEO_JUMP: ['Jump in video', '24.redo'],
} as const

export type ActionKind = keyof typeof KINDS
/** Kinds of actions that can't be used yet. Menus list them, disabled, to announce them. */
export type PendingKind = 'ANIMATION_PLAY' | 'ANIMATION_PLAYHEAD'

export const actionLabel = (kind: ActionKind): string => KINDS[kind][0]
export const actionIcon = (kind: ActionKind): string => KINDS[kind][1]

const VIDEO_ACTIONS = ['VIDEO_PLAY', 'VIDEO_SOUND', 'VIDEO_SET_TIME', 'VIDEO_JUMP'] as const
export type VideoActionKind = (typeof VIDEO_ACTIONS)[number]
export const isVideoAction = (kind: ActionKind): kind is VideoActionKind =>
  (VIDEO_ACTIONS as readonly ActionKind[]).includes(kind)

const KINDS_WITH_DESTINATION: ReadonlySet<ActionKind> = new Set([
  'NAVIGATE',
  'CHANGE_TO',
  'SCROLL_TO',
  'OVERLAY',
  'SWAP',
])
export const takesDestination = (kind: ActionKind): boolean => KINDS_WITH_DESTINATION.has(kind)

// ---------------------------------------------------------------- menus

export interface ActionChoices {
  /** Whether the layer belongs to a component set, so that it can change to another variant. */
  changeTo: boolean
  conditional: boolean
  video: boolean
}

type ActionChoice = MenuChoice<ActionKind | PendingKind>

const actionMenuEntry = (value: ActionKind): ActionChoice => ({
  value,
  label: actionLabel(value),
  icon: actionIcon(value),
})

const PENDING: readonly ActionChoice[] = [
  '-',
  { value: 'ANIMATION_PLAY', label: 'Play/Pause animation', icon: '24.motion', disabled: true },
  { value: 'ANIMATION_PLAYHEAD', label: 'Set playhead', icon: '24.recent', disabled: true },
]

const closingMenuEntries = ({ video }: ActionChoices): ActionChoice[] => [
  ...(video ? ['-' as const, ...VIDEO_ACTIONS.map(actionMenuEntry)] : []),
  ...PENDING,
]

/** Returns the menu for changing the kind of an existing action. */
export const actionKindMenuEntries = (choices: ActionChoices): ActionChoice[] => [
  actionMenuEntry('NONE'),
  '-',
  actionMenuEntry('NAVIGATE'),
  {
    ...(actionMenuEntry('CHANGE_TO') as object),
    ...(!choices.changeTo && { disabled: true }),
  } as ActionChoice,
  ...(['BACK', 'SCROLL_TO', 'URL'] as const).map(actionMenuEntry),
  '-',
  ...(['SET_VARIABLE', 'SET_VARIABLE_MODE'] as const).map(actionMenuEntry),
  ...(choices.conditional ? [actionMenuEntry('CONDITIONAL')] : []),
  '-',
  ...(['OVERLAY', 'SWAP', 'CLOSE'] as const).map(actionMenuEntry),
  ...closingMenuEntries(choices),
]

/** Returns the menu for adding an action to an interaction. */
export const addActionMenuEntries = (choices: ActionChoices): ActionChoice[] => [
  actionMenuEntry('NAVIGATE'),
  ...(choices.changeTo ? [actionMenuEntry('CHANGE_TO')] : []),
  ...(['BACK', 'SCROLL_TO', 'URL'] as const).map(actionMenuEntry),
  '-',
  ...(['OVERLAY', 'SWAP', 'CLOSE'] as const).map(actionMenuEntry),
  '-',
  ...(['SET_VARIABLE', 'SET_VARIABLE_MODE'] as const).map(actionMenuEntry),
  ...(choices.conditional ? [actionMenuEntry('CONDITIONAL')] : []),
  ...closingMenuEntries(choices),
]

// ---------------------------------------------------------------- kinds in the document

const NAVIGATIONS: Readonly<Partial<Record<NavigationType, ActionKind>>> = {
  OVERLAY: 'OVERLAY',
  SWAP: 'SWAP',
  SWAP_STATE: 'CHANGE_TO',
  SCROLL_TO: 'SCROLL_TO',
}

/** The fields that determine an action's kind. They are the same in the engine's records and in those of the pages. */
export interface ActionType {
  connectionType?: ConnectionType
  navigationType?: NavigationType
  mediaAction?: MediaAction
}

export function actionKind(action: ActionType | undefined): ActionKind {
  switch (action?.connectionType) {
    case 'INTERNAL_NODE':
      return NAVIGATIONS[action.navigationType ?? 'NAVIGATE'] ?? 'NAVIGATE'
    case 'UPDATE_MEDIA_RUNTIME':
      return videoActionKind(action.mediaAction)
    case 'URL':
    case 'BACK':
    case 'CLOSE':
    case 'SET_VARIABLE':
    case 'SET_VARIABLE_MODE':
    case 'CONDITIONAL':
      return action.connectionType
    default:
      return 'NONE'
  }
}

/** Creates an action of the given kind. Keeps the values of `previous` that both kinds use, such as the destination. */
export function createActionOfKind(
  kind: ActionKind,
  previous: EnginePrototypeAction = {},
): EnginePrototypeAction {
  const { transitionNodeID, easingFunction } = previous
  const before = actionKind(previous)
  const transition: EnginePrototypeAction = {
    transitionType: previous.transitionType ?? 'INSTANT_TRANSITION',
    transitionDuration: previous.transitionDuration || 0.3,
    easingType: previous.easingType ?? 'OUT_CUBIC',
    ...(easingFunction && { easingFunction }),
  }
  switch (kind) {
    case 'NAVIGATE':
    case 'OVERLAY':
    case 'SWAP':
      return {
        connectionType: 'INTERNAL_NODE',
        navigationType: kind,
        ...(transitionNodeID && takesDestination(before) && { transitionNodeID }),
        ...transition,
      }
    // The previous destination is a screen. It can't be kept here: these kinds lead to a variant or to a layer.
    case 'CHANGE_TO':
      return { connectionType: 'INTERNAL_NODE', navigationType: 'SWAP_STATE', ...transition }
    case 'SCROLL_TO':
      return { connectionType: 'INTERNAL_NODE', navigationType: 'SCROLL_TO', ...transition }
    case 'URL':
      return {
        connectionType: 'URL',
        // Only a link's URL is kept. After a paste, actions of other kinds store the URL of their original destination
        // here.
        connectionURL: (before === 'URL' && previous.connectionURL) || '',
        openUrlInNewTab: true,
      }
    case 'BACK':
    case 'CLOSE':
      return { connectionType: kind, ...transition }
    case 'CONDITIONAL':
      return { connectionType: kind, conditionalActions: [{ actions: [] }, { actions: [] }] }
    case 'VIDEO_PLAY':
    case 'VIDEO_SOUND':
    case 'VIDEO_SET_TIME':
    case 'VIDEO_JUMP':
      return {
        connectionType: 'UPDATE_MEDIA_RUNTIME',
        ...DEFAULT_VIDEO_ACTIONS[kind],
        ...(transitionNodeID && isVideoAction(before) && { transitionNodeID }),
      }
    default:
      return { connectionType: kind }
  }
}

/** Returns the actions and, recursively, those in the branches of conditional actions. */
export const flattenActions = <A extends { conditionalActions?: { actions?: A[] }[] }>(
  actions: readonly A[] = [],
): A[] =>
  actions.flatMap((action) => [
    action,
    ...(action.conditionalActions ?? []).flatMap((branch) => flattenActions(branch.actions)),
  ])

/** Replaces one action, which may also be in a branch of a conditional action. Removes it if `newAction` is null. */
export const replaceAction = <A extends { conditionalActions?: { actions?: A[] }[] }>(
  actions: readonly A[] = [],
  oldAction: A,
  newAction: A | null,
): A[] =>
  actions.flatMap((action) => {
    if (action === oldAction) return newAction ? [newAction] : []
    if (!action.conditionalActions) return [action]
    const conditionalActions = action.conditionalActions.map((branch) => ({
      ...branch,
      actions: replaceAction(branch.actions, oldAction, newAction),
    }))
    return [{ ...action, conditionalActions }]
  })

/** Whether a branch of a conditional action is its "else" branch: the last of several, without a condition. */
export const isElseBranch = (branches: readonly { condition?: object }[], index: number): boolean =>
  index > 0 && index === branches.length - 1 && !branches[index]!.condition

// ---------------------------------------------------------------- videos

const DEFAULT_VIDEO_ACTIONS: Readonly<Record<VideoActionKind, EnginePrototypeAction>> = {
  VIDEO_PLAY: { mediaAction: 'PLAY' },
  VIDEO_SOUND: { mediaAction: 'MUTE' },
  VIDEO_SET_TIME: { mediaAction: 'SKIP_TO', mediaSkipToTime: 0 },
  VIDEO_JUMP: { mediaAction: 'SKIP_FORWARD', mediaSkipByAmount: 5 },
}

export const VIDEO_ACTION_CHOICES: Readonly<
  Record<VideoActionKind, readonly { value: MediaAction; label: string }[]>
> = {
  VIDEO_PLAY: [
    { value: 'PLAY', label: 'Play video' },
    { value: 'PAUSE', label: 'Pause video' },
    { value: 'TOGGLE_PLAY_PAUSE', label: 'Play or pause video' },
  ],
  VIDEO_SOUND: [
    { value: 'MUTE', label: 'Mute video' },
    { value: 'UNMUTE', label: 'Unmute video' },
    { value: 'TOGGLE_MUTE_UNMUTE', label: 'Mute or unmute video' },
  ],
  VIDEO_SET_TIME: [{ value: 'SKIP_TO', label: 'Set video to time' }],
  VIDEO_JUMP: [
    { value: 'SKIP_FORWARD', label: 'Jump forward' },
    { value: 'SKIP_BACKWARD', label: 'Jump back' },
  ],
}

const videoActionKind = (action: MediaAction = 'PLAY'): VideoActionKind =>
  VIDEO_ACTIONS.find((kind) => VIDEO_ACTION_CHOICES[kind].some(({ value }) => value === action)) ??
  'VIDEO_PLAY'

/** Returns what a video action does, translated, for example "Jump forward 5s". */
export function videoActionLabel({
  mediaAction = 'PLAY',
  mediaSkipToTime = 0,
  mediaSkipByAmount = 0,
}: EnginePrototypeAction): string {
  const kind = videoActionKind(mediaAction)
  if (kind === 'VIDEO_SET_TIME') return t('Set to {time}', { time: formatMediaTime(mediaSkipToTime) })
  const label = t(
    VIDEO_ACTION_CHOICES[kind].find(({ value }) => value === mediaAction)?.label ?? 'Play video',
  )
  return kind === 'VIDEO_JUMP' ? `${label} ${mediaSkipByAmount}s` : label
}
