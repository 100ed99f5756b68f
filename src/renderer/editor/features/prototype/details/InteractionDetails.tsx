/*
 * Edits one interaction of a layer: its trigger, its list of actions and the action selected in
 * that list. The interaction is looked up in the layer's current data on each render, and the
 * selection is kept as a path together with the list it refers to. Edits to the trigger and the
 * actions end in one writer, which reads the stored list again and replaces a single entry. After
 * adding or removing an action, the new list must also be passed to the selection, so that the
 * path is followed from the right list.
 */
import { Fragment, useEffect, useMemo, useRef, useState } from 'react'
import {
  type ActionKind,
  actionIcon,
  actionKind,
  actionLabel,
  addActionMenuEntries,
} from '../../../../../shared/prototype/actions.ts'
import { expressionToSegments } from '../../../../../shared/prototype/expressions/index.ts'
import { replacesInheritedInteraction } from '../../../../../shared/prototype/inherited-interactions.ts'
import {
  indexOfInteraction,
  liveInteractions,
  replaceLiveInteractions,
} from '../../../../../shared/prototype/interactions.ts'
import { normalizeTriggerType } from '../../../../../shared/prototype/triggers.ts'
import type { EnginePrototypeAction, EnginePrototypeInteraction } from '../../../../../shared/schema/index.ts'
import {
  Divider,
  Icon,
  IconButton,
  type IconName,
  MenuButton,
  Popover,
  useT,
} from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { useEditor, useNodes, useUi } from '../../../controller/hooks.ts'
import { FormRows } from '../../../panel/Form.tsx'
import { useTrackedEntry } from '../../../panel/list-entries.ts'
import { hasVideoFill, variantDestinations } from '../destinations.ts'
import { ActionEditor } from './ActionEditor.tsx'
import {
  type ActionPath,
  actionAt,
  addMissingElseBranches,
  insertActionAfter,
  needsActionList,
  remapActionPath,
  removeAction,
  replaceAction,
  samePath,
} from './action-paths.ts'
import { toMenuEntries } from './choices.ts'
import { useExpressionVariables } from './ExpressionField.tsx'
import { ExpressionPieces } from './ExpressionPieces.tsx'
import type { OpenInteraction } from './open-interaction.ts'
import { TriggerSettings, type WriteValue } from './TriggerSettings.tsx'

interface Props {
  open: OpenInteraction
  onClose: () => void
}

/**
 * Returns a function that writes changes to an interaction. It reads the layer's interactions each time, because other
 * users may have changed them.
 */
function createInteractionWriter(
  ed: EditorController,
  openInteraction: OpenInteraction,
): WriteValue<EnginePrototypeInteraction> {
  return (next, label = 'Edit interaction', info) => {
    const stored = ed.store.readNode(openInteraction.node)?.prototypeInteractions
    // `at` counts positions in `live`, not in `stored`, so the changed list goes back through
    // `replaceLiveInteractions`, which gets both.
    const live = liveInteractions(stored)
    const at = indexOfInteraction(live, openInteraction)
    // If the interaction is gone, the change is dropped. Without this check, an index of -1 would
    // make `with` replace the last interaction, or throw if the list is empty.
    if (!live[at]) return
    const fields = { prototypeInteractions: replaceLiveInteractions(stored, live.with(at, next)) }
    // `info` comes with changes from controls such as the number inputs for delays. These go
    // through `ed.edit`, and changes without it go through `ed.setProps`.
    if (info) ed.edit(label, info, () => ed.engine.setProps([openInteraction.node], fields))
    else ed.setProps([openInteraction.node], fields, label)
  }
}

/** Returns the interactions that an instance, or a layer inside one, inherits from its component. */
function inheritedInteractionsOf(
  { engine }: EditorController,
  layerId: string,
): EnginePrototypeInteraction[] {
  // Without component information both refs are undefined, and the result is an empty list.
  const { source, main } = engine.componentInfo(layerId) ?? {}
  // A ref to the layer itself is skipped, because its own interactions aren't inherited.
  return [source, main?.ref].flatMap(
    (ref) => (ref && ref !== layerId && engine.readNode(ref)?.prototypeInteractions) || [],
  )
}

/**
 * Returns an interaction's actions, and the path of the action that is selected for editing. If other users move this
 * action, the path is updated. If they remove it, the path becomes null. `turn` increases each time the user selects an
 * action.
 */
function useSelectedAction(storedActions: readonly EnginePrototypeAction[] | undefined) {
  // The memo is required, not just faster: the list is compared by identity below, and a new array
  // on each render would set the state again and again.
  const actions = useMemo(() => addMissingElseBranches(storedActions), [storedActions])
  // `of` is the list that `path` refers to. A path consists of positions, so it means nothing
  // without its list.
  const [chosen, setChosen] = useState<{ path: ActionPath | null; of: typeof actions; turn: number }>({
    path: { top: 0 },
    of: actions,
    turn: 0,
  })
  const { of, turn } = chosen
  // The path is already remapped for the current render, so callers don't get a path that belongs
  // to the previous list.
  const path = chosen.path && of !== actions ? remapActionPath(chosen.path, of, actions) : chosen.path
  // Sets the state during rendering, which React allows for a component's own state. It ends after
  // one repeat, because `of` then equals `actions`. `turn` stays the same, since the user hasn't
  // selected anything.
  if (of !== actions) setChosen({ path, of: actions, turn })
  /** Selects the action at a path. If the list of actions has just been changed, `next` must be the new list. */
  const selectAction = (path: ActionPath, next = actions) => setChosen({ path, of: next, turn: turn + 1 })
  // `turn` is part of the key of `ActionEditor`: selecting an action creates a new editor, while a
  // remapped path keeps the current one and the state of its fields.
  return { actions, path, turn, setPath: selectAction }
}

/** A popover for editing one interaction: its trigger and its actions. */
export function InteractionDetails({ open: asked, onClose }: Props) {
  const t = useT()
  const ed = useEditor()
  const [node] = useNodes([asked.node])
  const variablesOpen = useUi((ui) => ui.variablesOpen)
  // Holds the value from the previous effect, so that only the change from closed to open closes
  // the popover. If the window was open from the start, the popover stays.
  const wereOpen = useRef(variablesOpen)
  // close this popover when the variables window opens, because it would cover the window and list outdated variables
  useEffect(() => {
    if (variablesOpen && !wereOpen.current) onClose()
    wereOpen.current = variablesOpen
  }, [variablesOpen, onClose])
  const live = liveInteractions(node?.prototypeInteractions)
  // interactions from other programs may have no ids, so follow the opened one by its position in the list
  const entry = useTrackedEntry(asked, asked.index, live)
  // If the tracked entry is gone, the index becomes -1, so that the old position can't point to
  // another interaction.
  const open = { ...asked, index: entry?.index ?? -1 }
  const interaction = live[indexOfInteraction(live, open)]
  const { actions, path, turn, setPath } = useSelectedAction(interaction?.actions)
  // This return has to stay below the hooks, because React needs the same hooks to run on each
  // render.
  if (!node || !interaction) return null

  const write = createInteractionWriter(ed, open)
  const listed = needsActionList(actions)
  // Without a list the user can't select anything, so the first action is edited. With a list,
  // this is null once the selected action has been removed by someone else, and the editor is
  // hidden.
  const chosen = listed ? path : { top: 0 }
  // Undefined if the interaction has no action at this path. The editor then starts from an empty
  // action, and its first change is written as the only action.
  const action = chosen && actionAt(actions, chosen)
  const setActions = (
    next: EnginePrototypeAction[],
    ...how: [label: string, info?: Parameters<typeof write>[2]]
  ) => write({ ...interaction, actions: next }, ...how)
  // Adds after the given path, or after the selected action. If nothing is selected, the new
  // action follows the last one: with three actions, `top` is 2.
  const add = (kind: string, after = chosen ?? { top: actions.length - 1 }) => {
    if (kind === 'ANIMATION_PLAY' || kind === 'ANIMATION_PLAYHEAD') return
    const next = insertActionAfter(actions, after, kind as ActionKind)
    setActions(next.actions, 'Add action')
    // The path belongs to `next.actions`, so that list is passed along. With the old list, a path
    // such as `{ top: 1 }` would be taken for the action that was second before the insertion, and
    // the selection could follow the wrong one.
    setPath(next.path, next.actions)
  }
  const remove = () => {
    if (!chosen) return
    // `removeAction` also returns the path to select next, which again refers to the shortened
    // list.
    const next = removeAction(actions, chosen)
    setActions(next.actions, 'Remove action')
    setPath(next.path, next.actions)
  }
  const changeTo = variantDestinations(ed, open.node).length > 0
  return (
    <Popover
      anchor={open.anchor}
      placement={open.placement ?? 'left-of-panel'}
      gap={open.gap}
      arrow={open.placement === 'bottom'}
      width={280}
      title={t('Interaction')}
      headerActions={
        <MenuButton
          label={t('Add action')}
          entries={toMenuEntries(
            addActionMenuEntries({ changeTo, conditional: chosen?.branch === undefined, video: false }),
          )}
          onSelect={(kind) => add(kind)}
        >
          <Icon name="24.plus.small" />
        </MenuButton>
      }
      onClose={onClose}
    >
      <FormRows data-labels="long">
        <TriggerSettings interaction={interaction} live={live} video={hasVideoFill(node)} onChange={write} />
        {replacesInheritedInteraction(inheritedInteractionsOf(ed, open.node), interaction) && (
          <p className="form-note">{t('Takes the place of what the component does on this trigger.')}</p>
        )}
        <Divider />
        {listed && (
          <ActionList
            actions={actions}
            chosen={chosen}
            onChoose={setPath}
            onRemove={remove}
            changeTo={changeTo}
            onAdd={add}
          />
        )}
        {chosen && (
          <ActionEditor
            key={path ? turn : 'left'}
            source={open.node}
            action={action ?? {}}
            trigger={normalizeTriggerType(interaction.event)}
            conditional={chosen.branch === undefined}
            onChange={(next, label = 'Edit action', info) =>
              setActions(action ? replaceAction(actions, chosen, next) : [next], label, info)
            }
          />
        )}
      </FormRows>
    </Popover>
  )
}

interface ListProps {
  actions: readonly EnginePrototypeAction[]
  /**
   * A path with `top` alone is an action of the interaction itself. `{ top: 1, branch: 0, index: 2
   * }` is the third action in the `if` branch of the second action.
   */
  chosen: ActionPath | null
  onChoose: (path: ActionPath) => void
  onRemove: () => void
  /** Whether the layer has variants, so that an action can change it to another one. */
  changeTo: boolean
  /**
   * For an empty branch, `after` has a `branch` but no `index`, as there is no action to insert
   * after.
   */
  onAdd: (kind: string, after: ActionPath) => void
}

/**
 * Lists an interaction's actions in the order in which they run. The actions of a conditional are listed below their
 * branch.
 */
function ActionList({ actions, chosen, onChoose, onRemove, changeTo, onAdd }: ListProps) {
  const t = useT()
  const variables = useExpressionVariables()
  // Serves both levels. A path with a `branch` marks the row as nested, and the button for
  // removing appears on the selected row alone, because `onRemove` takes no path and removes the
  // selection.
  const row = (action: EnginePrototypeAction, path: ActionPath) => {
    const isChosen = chosen !== null && samePath(path, chosen)
    const kind = actionKind(action)
    return (
      <div className="prototype-action" data-nested={path.branch === undefined ? undefined : ''}>
        <button type="button" aria-pressed={isChosen} onClick={() => onChoose(path)}>
          <Icon name={actionIcon(kind) as IconName} />
          <span>{t(actionLabel(kind))}</span>
          {action.transitionNodeID && <DestinationName layer={action.transitionNodeID} />}
        </button>
        {isChosen && <IconButton icon="24.minus.small" label={t('Remove action')} onClick={onRemove} />}
      </div>
    )
  }
  // With three branches, positions 0, 1 and 2 are labelled `if`, `else if` and `else`, and the
  // last one shows no condition. Clicking such a label selects the conditional action as a whole,
  // not an action inside the branch. A branch without actions gets its own button for adding one.
  return (
    <div className="prototype-actions" role="group" aria-label={t('Actions')}>
      {actions.map((action, top) => (
        <Fragment
          // the index is the key, because actions have no ids
          key={top}
        >
          {row(action, { top })}
          {action.conditionalActions?.map((branch, at, all) => (
            <Fragment key={at}>
              <button type="button" className="prototype-branch" onClick={() => onChoose({ top })}>
                {at === 0 ? t('if') : at === all.length - 1 ? t('else') : t('else if')}
                {at < all.length - 1 && (
                  <ExpressionPieces
                    compact
                    pieces={expressionToSegments(branch.condition, variables)}
                    variables={variables}
                  />
                )}
              </button>
              {!branch.actions?.length && (
                <MenuButton
                  className="prototype-add"
                  label={at === all.length - 1 ? t('Add action to else') : t('Add action to branch')}
                  entries={toMenuEntries(
                    addActionMenuEntries({ changeTo, conditional: false, video: false }),
                  )}
                  onSelect={(kind) => onAdd(kind, { top, branch: at })}
                >
                  <Icon name="24.plus.small" />
                  {t('Add action')}
                </MenuButton>
              )}
              {branch.actions?.map((inner, index) => (
                <Fragment key={index}>{row(inner, { top, branch: at, index })}</Fragment>
              ))}
            </Fragment>
          ))}
        </Fragment>
      ))}
    </div>
  )
}

/**
 * A component of its own, because `useNodes` is a hook and can't be called conditionally or in a
 * loop over the rows. If the layer doesn't exist, the name stays empty.
 */
function DestinationName({ layer }: { layer: string }) {
  const [node] = useNodes([layer])
  return <em>{node?.name}</em>
}
