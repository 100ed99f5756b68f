/*
 * Turns engine events into the events that a plugin can listen for. Document changes are
 * translated into entries with the plugin interface's property names, collected in a queue and
 * delivered together from a timer, once as a full list and once per page. Selection and page
 * changes carry no data and are merged by name until their own timer fires. The returned function
 * ends the subscriptions and drops entries still waiting.
 */
import type { Engine, NodeRecord } from '../../../../../engine/index.ts'
import type { EngineNodeChange } from '../../../../shared/schema/index.ts'
import type { NodeHandle } from '../../../machine/codec.ts'
import type { PluginRun } from './run.ts'

interface Entry {
  type: 'CREATE' | 'DELETE' | 'PROPERTY_CHANGE'
  id: string
  origin: 'LOCAL' | 'REMOTE'
  node: NodeHandle | { id: string; removed: true } | null
  properties?: string[]
}

/**
 * The properties of the plugin interface that change with a field of the document. Fields with the same name as their
 * property are left out.
 */
const PROPERTIES: Readonly<Record<string, string | readonly string[]>> = {
  parentIndex: 'parent',
  transform: ['x', 'y', 'rotation', 'relativeTransform'],
  size: ['width', 'height'],
  fillPaints: 'fills',
  strokePaints: 'strokes',
  textData: 'characters',
  mask: 'isMask',
  frameMaskDisabled: 'clipsContent',
  horizontalConstraint: 'constraints',
  verticalConstraint: 'constraints',
  miterLimit: 'strokeMiterLimit',
  count: 'pointCount',
  starInnerScale: 'innerRadius',
  stackMode: 'layoutMode',
  stackWrap: 'layoutWrap',
  stackSpacing: 'itemSpacing',
  stackCounterSpacing: 'counterAxisSpacing',
  stackHorizontalPadding: 'paddingLeft',
  stackVerticalPadding: 'paddingTop',
  stackPaddingRight: 'paddingRight',
  stackPaddingBottom: 'paddingBottom',
  stackPrimaryAlignItems: 'primaryAxisAlignItems',
  stackCounterAlignItems: 'counterAxisAlignItems',
  stackPrimarySizing: 'primaryAxisSizingMode',
  stackCounterSizing: 'counterAxisSizingMode',
  stackChildPrimaryGrow: 'layoutGrow',
  stackChildAlignSelf: 'layoutAlign',
  stackPositioning: 'layoutPositioning',
  rectangleTopLeftCornerRadius: 'topLeftRadius',
  rectangleTopRightCornerRadius: 'topRightRadius',
  rectangleBottomLeftCornerRadius: 'bottomLeftRadius',
  rectangleBottomRightCornerRadius: 'bottomRightRadius',
  styleIdForFill: 'fillStyleId',
  styleIdForStrokeFill: 'strokeStyleId',
  styleIdForText: 'textStyleId',
  styleIdForEffect: 'effectStyleId',
  styleIdForGrid: 'gridStyleId',
  textUnderlineOffset: 'textDecorationOffset',
  textDecorationFillPaints: 'textDecorationColor',
  prototypeInteractions: 'reactions',
  sectionStatusInfo: 'devStatus',
  parameterConsumptionMap: 'boundVariables',
  variableModeBySetMap: 'explicitVariableModes',
  componentPropAssignments: 'componentProperties',
  componentPropDefs: 'componentPropertyDefinitions',
  pluginRelaunchData: 'relaunchData',
  annotationMeasurements: 'measurements',
}
/**
 * These fields never show up as changed properties. `guid` and `phase` are already expressed by
 * the entry's id and type.
 */
const HIDDEN_FIELDS: readonly string[] = ['guid', 'phase', 'clearedFields', 'type', 'editInfo']

/**
 * A change with the fields `guid`, `phase` and `size` gives `['width', 'height']`. The set removes
 * repeats: both constraint fields map to `constraints`, which is listed once. A field without a
 * mapping keeps its own name.
 */
const changedPropertiesOf = (change: EngineNodeChange): string[] => [
  ...new Set(
    Object.keys(change)
      .filter((field) => !HIDDEN_FIELDS.includes(field))
      .flatMap((field) => (Object.hasOwn(PROPERTIES, field) ? PROPERTIES[field] : field)),
  ),
]

interface Reader {
  handleAt(id: string): NodeHandle | null
  pageOf(id: string): string | null
}

/**
 * Notifies a plugin of changes to the document, the selection and the current page. Returns a function that stops this.
 */
export function forwardDocumentEvents(
  run: Pick<PluginRun, 'dispatch' | 'listensFor'>,
  engine: Engine,
  { handleAt, pageOf }: Reader,
): () => void {
  /** The page on which each node was last reported. Needed for deleted nodes, which no longer have a page. */
  const seenOn = new Map<string, string>()
  let waiting: Entry[] = []
  let timer: ReturnType<typeof setTimeout> | undefined

  function deliver() {
    // The timer and the queue are reset before anything is dispatched, so a change that arrives
    // from then on starts a new batch instead of joining this one.
    timer = undefined
    const entries = waiting
    waiting = []
    const current = engine.destroyed ? '' : engine.getSelection().pageId
    const pages = new Map<string, Entry[]>()
    for (const entry of entries) {
      const { id, type } = entry
      // Entries are handled in order, so a node created and deleted within one batch has its page
      // recorded by the first entry before the second looks it up. If no page is known, the entry
      // is filed under the current page, or under an empty id once the engine is destroyed.
      const page = (type === 'DELETE' ? seenOn.get(id) : pageOf(id)) ?? current
      if (type === 'DELETE') seenOn.delete(id)
      else seenOn.set(id, page)
      pages.set(page, [...(pages.get(page) ?? []), entry])
    }
    void run.dispatch('documentchange', { documentChanges: entries })
    for (const [pageId, nodeChanges] of pages) void run.dispatch('nodechange', { pageId, nodeChanges })
  }

  const soon = new Set<'selectionchange' | 'currentpagechange'>()
  const tell = (name: 'selectionchange' | 'currentpagechange') => () => {
    // Several events of one name before the timer fires lead to one dispatch. The name is removed
    // before dispatching, so a later event can schedule the next one.
    if (soon.has(name)) return
    soon.add(name)
    setTimeout(() => {
      soon.delete(name)
      void run.dispatch(name)
    })
  }

  const offs = [
    engine.on('SELECTION_CHANGED', tell('selectionchange')),
    engine.on('CURRENT_PAGE_CHANGED', tell('currentpagechange')),
    engine.onDocumentChanged((changes, { kind }) => {
      // Listeners are checked when a change happens, not on delivery. Changes made while nobody
      // listens are not queued for later.
      if (!run.listensFor('documentchange') && !run.listensFor('nodechange')) return
      const origin = kind === 'SYSTEM' ? 'REMOTE' : 'LOCAL'
      for (const change of changes) {
        const id = change.guid as NodeRecord['guid']
        const common = { id, origin } as const
        if (change.phase === 'REMOVED')
          waiting.push({ type: 'DELETE', ...common, node: { id, removed: true } })
        else if (change.phase === 'CREATED') waiting.push({ type: 'CREATE', ...common, node: handleAt(id) })
        else
          waiting.push({
            type: 'PROPERTY_CHANGE',
            ...common,
            node: handleAt(id),
            properties: changedPropertiesOf(change),
          })
      }
      // A running timer is kept rather than restarted, so steady changes can't postpone delivery.
      // Three change events before it fires end up in one batch.
      timer ??= setTimeout(deliver)
    }),
  ]
  return () => {
    clearTimeout(timer)
    for (const off of offs) off()
  }
}
