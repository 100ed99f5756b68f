/*
 * Lists the interactions of a single selected layer, and lets the user add one to each selected
 * layer. The stored lists are read through `liveInteractions` and written back through
 * `replaceLiveInteractions`, which also gets the stored list. Which interaction is open is the
 * parent's state: this component only reads `open` and reports changes with `onOpen`.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import { actionIcon, actionLabel } from '../../../../shared/prototype/actions.ts'
import {
  createDefaultInteraction,
  liveInteractions,
  replaceLiveInteractions,
  summarizeInteraction,
} from '../../../../shared/prototype/interactions.ts'
import { Icon, IconButton, type IconName, PanelSection, useT } from '../../../design/index.ts'
import { getAi } from '../../ai/service.ts'
import { isEquivalentEngineValue } from '../../controller/canvas-facades.ts'
import { useEditor } from '../../controller/hooks.ts'
import type { PageFrame } from './destinations.ts'
import type { OpenInteraction } from './details/open-interaction.ts'

interface Props {
  layers: readonly NodeRecord[]
  frames: readonly PageFrame[]
  open: OpenInteraction | null
  onOpen: (open: OpenInteraction | null) => void
}

export function InteractionsSection({ layers, frames, open, onOpen }: Props) {
  const t = useT()
  const ed = useEditor()
  // Opening and removing need exactly one layer. With several layers, only adding is possible.
  const only = layers.length === 1 ? layers[0]! : null
  const LinkScreens = only ? undefined : getAi()?.InteractionsButton
  // For several layers, the first one's list is the reference that the others are compared with.
  // Indexes in this component count in this live list, not in the stored one.
  const live = liveInteractions(layers[0]?.prototypeInteractions)
  const differ = layers.some(
    ({ prototypeInteractions }) => !isEquivalentEngineValue(liveInteractions(prototypeInteractions), live),
  )
  // Looks among the page's frames first and asks the engine for other layers. The result is null
  // if neither knows a name.
  const nameOf = (id: string) =>
    frames.find(({ guid }) => guid === id)?.name ?? ed.engine.readNode(id, { fields: ['name'] })?.name ?? null

  // Appends a default interaction to each layer's own list, in one batch. For a single layer, it
  // then opens the new interaction's details at `anchor`.
  const addInteraction = (anchor: Element) => {
    let made = ''
    ed.batch('Add interaction', () => {
      for (const { guid, prototypeInteractions: stored } of layers) {
        // Each layer's interaction gets its own id. After the loop, `made` is the id from the last
        // layer, which is the right one below because only a single layer opens its details.
        made = ed.engine.newGuid()
        const next = [...liveInteractions(stored), createDefaultInteraction(made)]
        ed.engine.setProps([guid], { prototypeInteractions: replaceLiveInteractions(stored, next) })
      }
    })
    // `live` is still the list from before the batch, so its length is the index of the appended
    // interaction: with two existing ones, the new one has index 2.
    if (only) onOpen({ node: only.guid, id: made, index: live.length, anchor })
  }
  const removeInteraction = (index: number) => {
    if (!only) return
    // `toSpliced` returns a copy, so the list from the engine's record isn't changed in place.
    const list = replaceLiveInteractions(only.prototypeInteractions, live.toSpliced(index, 1))
    ed.setProps([only.guid], { prototypeInteractions: list }, 'Remove interaction')
  }
  return (
    <PanelSection
      title={t('Interactions')}
      data-prototype-interactions=""
      empty={!differ && (!only || live.length === 0)}
      actions={
        <IconButton
          icon="24.plus.small"
          label={t('Add interaction')}
          onClick={({ currentTarget }) => addInteraction(currentTarget.closest('section') ?? currentTarget)}
        />
      }
    >
      {differ && <p className="panel-list-note">{t('Click + to add an interaction to each layer')}</p>}
      {LinkScreens && <LinkScreens />}
      {only && live.length > 0 && (
        <div className="panel-list">
          {live
            .map((interaction, index) => {
              const { trigger, action, kind } = summarizeInteraction(interaction, nameOf)
              // An id identifies the open interaction even if its position changes. The index is
              // compared only when `open` has no id.
              const isOpen =
                open?.node === only.guid && (open.id ? open.id === interaction.id : open.index === index)
              // The rows are reversed after they have been built, so the newest is on top while
              // `index` still fits `live` for opening and removing.
              return (
                <div key={interaction.id ?? index} className="panel-item">
                  <button
                    type="button"
                    className="prototype-interaction"
                    aria-expanded={isOpen}
                    onClick={({ currentTarget }) =>
                      onOpen(
                        isOpen ? null : { node: only.guid, id: interaction.id, index, anchor: currentTarget },
                      )
                    }
                  >
                    <span className="prototype-trigger">{t(trigger)}</span>
                    <Icon name={actionIcon(kind) as IconName} />
                    <span className="prototype-target">
                      {action === 'None' || action === actionLabel(kind) ? t(action) : action}
                    </span>
                  </button>
                  <span className="panel-item-actions">
                    <IconButton
                      icon="24.minus.small"
                      label={t('Remove interaction')}
                      onClick={() => removeInteraction(index)}
                    />
                  </span>
                </div>
              )
            })
            .reverse()}
        </div>
      )}
    </PanelSection>
  )
}
