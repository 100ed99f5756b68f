/*
 * Asks a model which layers of the selected screens should lead where, and writes the accepted
 * links into the prototype. The layers are read once, sent as outlines in batches, and each answer
 * is filtered against the known layer and screen ids. Writing starts after the last batch, because
 * whether a screen is an overlay depends on the links of all batches. The links are then added in
 * stages with a short pause between them, and a banner reports how many were written.
 */
import { t } from '../../../../../shared/i18n/index.ts'
import { isObject } from '../../../../../shared/json.ts'
import { liveInteractions } from '../../../../../shared/prototype/interactions.ts'
import type { EnginePrototypeInteraction } from '../../../../../shared/schema/index.ts'
import { agentsOf } from '../../../agents/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { addInteractionTool } from '../../prototype/tools/interactions.ts'
import { interactionsPrompt } from '../asking/prompts.ts'
import { INTERACTION_ACTIONS, INTERACTIONS_SCHEMA, type InteractionAction } from '../asking/schemas.ts'
import { onUserChange } from '../banners.ts'
import { AiActionError, AnswerError } from '../failures.ts'
import { type LayerInfo, readLayers } from '../reading/layers.ts'
import { formatOutline, splitIntoBatches } from '../reading/outline.ts'
import { filterTopLevelFrames } from '../reading/screens.ts'
import type { AiRunner, StartOptions } from '../runner.ts'
import { ADD_INTERACTIONS } from '../state.ts'

const INTERACTIONS_MAX_FRAMES = 10
/**
 * Passed with each request, so it limits one batch and not the whole run.
 */
const INTERACTIONS_TIMEOUT_MS = 60_000
/** The pause between adding two kinds of links, in ms. It lets the user see the links appear one after another. */
const INTERACTIONS_STAGE_MS = 200

/**
 * `destinationId` is missing for `CLOSE` and `BACK` and set for the other actions.
 */
export interface FoundInteraction {
  sourceId: string
  trigger: 'ON_CLICK'
  action: InteractionAction
  destinationId?: string
}

/** Matches words that are typical of buttons and links, in English and Turkish. */
const BUTTON_WORDS = new RegExp(
  `(?<!\\p{L})(${[
    'button|btn|cta|link|menu|tab|back|next|close|cancel|continue|submit|save|send|done|ok|yes|no|skip|start',
    'get started|learn more|read more|see all|view|open|show|details|edit|add|create|delete|remove|search|filter|share',
    'sign in|sign up|sign out|log in|log out|login|logout|register|join|buy|order|pay|checkout|cart|book|subscribe|apply|confirm',
    'home|profile|settings|account|more|try',
    'düğme|buton|bağlantı|menü|sekme|geri|ileri|sonraki|kapat|vazgeç|iptal|devam|gönder|kaydet|tamam|evet|hayır|atla|başla',
    'daha fazla|tümünü gör|göster|gör|aç|ayrıntılar|detaylar|düzenle|ekle|oluştur|sil|kaldır|ara|filtrele|paylaş',
    'giriş|giriş yap|kayıt ol|üye ol|çıkış|çıkış yap|katıl|satın al|sipariş ver|öde|ödeme|sepet|sepete ekle|rezervasyon|abone ol|uygula|onayla',
    'ana sayfa|profil|ayarlar|hesap|hesabım|dene',
  ].join('|')})(?!\\p{L})`,
  'iu',
)
/**
 * Applies to the content of text layers, not to layer names. It keeps sentences that happen to
 * contain a button word from counting as buttons.
 */
const MAX_BUTTON_TEXT_LENGTH = 24
const MAX_BUTTON_HEIGHT = 64

/**
 * Gives the model a hint and nothing more: a layer that fails this test can still become the
 * source of a link.
 */
function isLikelyButton({ name, type, height, text, children }: LayerInfo): boolean {
  // Whole words count, so "Menu icon" matches but "Homepage" doesn't, because a letter follows
  // "home".
  if (BUTTON_WORDS.test(name)) return true
  if (type === 'TEXT') return (text ?? '').length <= MAX_BUTTON_TEXT_LENGTH && BUTTON_WORDS.test(text ?? '')
  // A box without a telling name counts if it is at most 64 high and has up to three direct
  // children, one of them a text, such as a 44 high frame with an icon and a caption. A height of
  // 0 is excluded.
  const isBox = type === 'FRAME' || type === 'INSTANCE' || type === 'GROUP'
  const isLow = height > 0 && height <= MAX_BUTTON_HEIGHT
  return isBox && isLow && children.length <= 3 && children.some((child) => child.type === 'TEXT')
}

/**
 * Missing values have defaults: no event type means a click, and no connection type means no
 * effect. A connection to a node needs its target id, whereas other types, such as going back,
 * count without one.
 */
const isClickWithTarget = ({ event, actions = [] }: EnginePrototypeInteraction): boolean =>
  (event?.interactionType ?? 'ON_CLICK') === 'ON_CLICK' &&
  actions.some(
    ({ connectionType = 'NONE', transitionNodeID }) =>
      connectionType !== 'NONE' && (connectionType !== 'INTERNAL_NODE' || !!transitionNodeID),
  )

/** Whether a click on the layer already has an effect in the prototype. */
const hasClickInteraction = ({ engine }: Pick<EditorController, 'engine'>, id: string): boolean =>
  liveInteractions(engine.readNode(id, { fields: ['prototypeInteractions'] })?.prototypeInteractions).some(
    isClickWithTarget,
  )

const isAction = (value: unknown): value is InteractionAction => INTERACTION_ACTIONS.includes(value as never)

/**
 * Reads the links from the model's answer. Ignores links from or to unknown layers and links from a screen to itself.
 * `frameOf` returns the screen that contains a layer.
 */
function parseInteractions(
  json: unknown,
  sourceIds: ReadonlySet<string>,
  frameIds: ReadonlySet<string>,
  frameOf: (id: string) => string | undefined,
): FoundInteraction[] {
  // An answer without a list counts as one without links, but a malformed entry inside the list
  // throws and ends the request.
  const list = isObject(json) && Array.isArray(json.interactions) ? (json.interactions as unknown[]) : []
  const found = new Map<string, FoundInteraction>()
  for (const entry of list) {
    const { sourceId, action, destinationId } = isObject(entry) ? entry : {}
    if (typeof sourceId !== 'string' || !isAction(action))
      throw new AnswerError('Each interaction needs a sourceId and an action.')
    // The first accepted link of a layer wins. An entry that was skipped for its destination isn't
    // stored, so a later entry for the same layer can still be accepted.
    if (!sourceIds.has(sourceId) || found.has(sourceId)) continue
    const own = { sourceId, trigger: 'ON_CLICK' as const, action }
    // These two need no target, so a destination that the model gave anyway is dropped.
    if (action === 'CLOSE' || action === 'BACK') found.set(sourceId, own)
    else if (
      typeof destinationId === 'string' &&
      frameIds.has(destinationId) &&
      destinationId !== frameOf(sourceId)
    )
      found.set(sourceId, { ...own, destinationId })
  }
  return [...found.values()]
}

const INSTANT = { type: 'INSTANT' }

/**
 * Converts a link to the form in which it is added to the prototype. If an overlay links to another overlay, the new
 * overlay replaces the first one instead of covering it.
 */
function toPrototypeAction({ action, destinationId }: FoundInteraction, isOnOverlay: boolean): object {
  if (action === 'CLOSE' || action === 'BACK') return { type: action }
  // `NAVIGATE` stays the same on an overlay; just opening an overlay depends on where the link
  // starts.
  const type = action === 'NAVIGATE' ? 'NAVIGATE' : isOnOverlay ? 'SWAP_OVERLAY' : 'OPEN_OVERLAY'
  return { type, destinationId, transition: INSTANT }
}

/**
 * The order here is the order of writing. An action that no stage lists would be found but never
 * written.
 */
const STAGES: readonly { label: string; actions: readonly InteractionAction[] }[] = [
  { label: 'Adding navigate interactions…', actions: ['NAVIGATE'] },
  { label: 'Adding overlay interactions…', actions: ['OVERLAY', 'CLOSE'] },
  { label: 'Adding back interactions…', actions: ['BACK'] },
]

/**
 * Puts each layer before its descendants, so a screen comes first, followed by its content.
 */
const flattenLayers = (layers: readonly LayerInfo[]): LayerInfo[] =>
  layers.flatMap((layer) => [layer, ...flattenLayers(layer.children)])

async function requestInteractions(ai: AiRunner, frameIds: readonly string[], signal: AbortSignal) {
  const { ed } = ai
  const roots = readLayers(ed, frameIds)
  const frames = new Set(frameIds)
  // Maps each layer, including the screen itself, to the id of its screen.
  const frameOf = new Map(
    roots.flatMap((root) => flattenLayers([root]).map(({ id }) => [id, root.id] as const)),
  )
  // Screens can't be sources themselves, and neither can hidden layers.
  const candidates = flattenLayers(roots).filter(({ id, hidden }) => !frames.has(id) && !hidden)
  // These layers stay in the outline with a mark, but they aren't in `sources`, so a link that the
  // model suggests for them is ignored.
  const linked = new Set(candidates.flatMap(({ id }) => (hasClickInteraction(ed, id) ? id : [])))
  const sources = new Set(candidates.flatMap(({ id }) => (linked.has(id) ? [] : id)))
  const buttons = new Set(candidates.flatMap((layer) => (isLikelyButton(layer) ? layer.id : [])))
  // The first match wins: a button that already has a link is marked as linked and not as a
  // button.
  const mark = ({ id }: LayerInfo) =>
    frames.has(id) ? 'screen' : linked.has(id) ? 'has interaction' : buttons.has(id) ? 'button?' : undefined
  // Sent with each batch, so that the model can link to a screen whose layers are in another
  // batch.
  const screens = roots.map(({ id, name }) => ({ id, name }))
  const found = new Map<string, FoundInteraction>()
  for (const batch of splitIntoBatches(roots, mark)) {
    const pair = interactionsPrompt(screens, formatOutline(batch))
    const options = { timeoutMs: INTERACTIONS_TIMEOUT_MS }
    const answer = await ai.ask('add-interactions', pair, INTERACTIONS_SCHEMA, signal, options)
    signal.throwIfAborted()
    // `sources` covers all batches, so a later answer may name a layer that already has a link.
    // The earlier link is kept.
    for (const each of parseInteractions(answer, sources, frames, (id) => frameOf.get(id)))
      if (!found.has(each.sourceId)) found.set(each.sourceId, each)
  }
  if (found.size === 0)
    throw new AiActionError(
      'nothing-selected',
      linked.size > 0
        ? 'No interactions were added: these layers already have interactions.'
        : "Couldn't find anything to connect in these frames.",
    )
  // If a button on A opens B as an overlay and a button on B opens C as one, B is in this set. The
  // first link then becomes `OPEN_OVERLAY` and the second `SWAP_OVERLAY`.
  const overlays = new Set(
    [...found.values()].flatMap(({ action, destinationId }) => (action === 'OVERLAY' ? destinationId! : [])),
  )
  return [...found.values()].map((each) => ({
    ...each,
    written: toPrototypeAction(each, overlays.has(frameOf.get(each.sourceId)!)),
  }))
}

/** Lets a model find links between the selected screens and adds them to the prototype. Returns how many were added. */
export const addInteractions = (ai: AiRunner, { fromPanel = false }: StartOptions): Promise<number | null> =>
  ai.runAction('add-interactions', fromPanel, async (signal) => {
    const frames = filterTopLevelFrames(ai.ed, ai.ed.selection)
    if (frames.length < 2)
      throw new AiActionError('nothing-selected', 'Select two or more top-level frames to connect.')
    if (frames.length > INTERACTIONS_MAX_FRAMES) {
      const message = t('Select up to {n} top-level frames to connect.', { n: INTERACTIONS_MAX_FRAMES })
      throw new AiActionError('too-large', message)
    }
    // Nothing has been written up to here, so a failed or cancelled request leaves the prototype
    // as it was.
    const found = await requestInteractions(ai, frames, signal)

    // Registered after the model has answered, so changes that the user made while waiting don't
    // count.
    let isForeign = false
    const off = onUserChange(ai.ed, () => {
      isForeign = true
    })
    let count = 0
    // Created once, outside the loop, so that the writes of all stages belong to the same action.
    const action = agentsOf(ai.ed).turns.newAction()
    try {
      // Empty stages are removed, so they cause neither a label nor a pause.
      const stages = STAGES.map(({ label, actions }) => ({
        label,
        links: found.filter(({ action }) => actions.includes(action)),
      })).filter(({ links }) => links.length > 0)
      for (const [i, { label, links }] of stages.entries()) {
        // The timer doesn't react to a cancel. The signal is therefore checked after both waits,
        // right before the next write.
        if (i > 0) await new Promise((done) => setTimeout(done, INTERACTIONS_STAGE_MS))
        await ai.ed.whenFree()
        // if the user cancels, stop here; links that were already added stay
        if (signal.aborted) break
        ai.showStage(label)
        // The filter callback does the writing and keeps the links that succeeded, so the length
        // is the number written.
        const written = ai.writeAsUser(
          ADD_INTERACTIONS,
          (env) =>
            links.filter(({ sourceId: nodeId, written }) => {
              // A refused link costs just itself: with one refusal among five links, the other
              // four are added and counted.
              try {
                addInteractionTool(env, { nodeId, trigger: { type: 'ON_CLICK' }, actions: [written] })
                return true
              } catch (error) {
                console.warn('ai: an interaction was refused', error)
                return false
              }
            }).length,
          [],
          action,
        )
        count += written
      }
    } finally {
      // Also runs if a write throws; otherwise the listener would outlive the action.
      off()
    }
    // False if the user changed something in the meantime or no link was written.
    const isNewest = !isForeign && count > 0
    // Also reached after a cancel between stages: if three links were added before it, the banner
    // says three.
    ai.state.set({ banner: { kind: 'interactions', count, start: frames[0]!, isNewest } })
    return count
  })
