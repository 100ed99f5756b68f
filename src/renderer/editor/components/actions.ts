import { OK } from '../../../../engine/index.ts'
import { type ChangeKind, groupOverridesByKind } from '../../../shared/components/overrides.ts'
import { isInstance, isInstantiable } from '../../../shared/document/layer-kinds.ts'
import { t } from '../../../shared/i18n/index.ts'
import { dismissToast, showToast } from '../../design/index.ts'
import { isEngineCommandEnabled } from '../commands/engine-command.ts'
import type { EditorController } from '../controller/controller.ts'
import { canvasToPagePoint, frameForDropAt } from '../controller/place-layers.ts'
import { showRefusal } from '../controller/refusals.ts'
import { sourceIdOf } from '../libraries/library-copies.ts'
import { librariesOf } from '../libraries/library-index.ts'
import { openLibraryFile } from '../libraries/open-library.ts'
import { runEngineCommand, tryEngineCommand } from '../variables/engine-commands.ts'
import type { ComponentAsset } from './component-index.ts'
import type { PropertyRow } from './instance-model.ts'
import {
  componentInfoOf,
  layerAncestors,
  locateMainComponent,
  mainComponentOf,
  readLayerRecord,
} from './read-components.ts'

/**
 * Resets an instance's overrides. If `kind` is set, only resets overrides of this kind. `overrideKindsOf` returns the
 * possible kinds.
 */
export const resetOverrides = (ed: EditorController, instance: string, kind?: string): boolean =>
  tryEngineCommand(ed, 'RESET_OVERRIDES', { ref: instance, ...(kind && { kind }) })

export function overrideKindsOf(ed: EditorController, instanceId: string): ChangeKind[] {
  const info = componentInfoOf(ed, instanceId)
  const fields = new Set((info?.overrides ?? []).flatMap((change) => change.fields))
  if (info?.properties.some(({ overridden }) => overridden)) fields.add('componentPropAssignments')
  return groupOverridesByKind(fields)
}

export const overriddenProperties = (ed: EditorController, instanceId: string) =>
  (componentInfoOf(ed, instanceId)?.properties ?? []).flatMap(({ id, name, type, overridden }) =>
    overridden && type !== 'VARIANT' ? [{ id, name, type }] : [],
  )

export const resetPropertyValue = (ed: EditorController, instanceId: string, prop: string): boolean =>
  tryEngineCommand(ed, 'RESET_OVERRIDES', { ref: instanceId, kind: 'PROPERTY_ASSIGNMENTS', prop })

export function canPushChangesToMain(ed: EditorController): boolean {
  const [ref, more] = ed.selection
  return (
    !!ref &&
    !more &&
    componentInfoOf(ed, ref)?.canPush === true &&
    isEngineCommandEnabled(ed, 'PUSH_CHANGES_TO_MAIN')
  )
}

// ---------------------------------------------------------------- going to the main component and back

interface ReturnMemory {
  main: string
  instances: string[]
}
const returnMemoryOf = (ed: EditorController) => ed.ui.get().returnToInstance as ReturnMemory | null

export function goToMainComponent(
  ed: EditorController,
  instanceIds: readonly string[] = ed.selection,
): boolean {
  const instance = instanceIds[0] ? readLayerRecord(ed, instanceIds[0]) : null
  if (!instance || !isInstance(instance)) return false
  const main = mainComponentOf(ed, instance)
  if (!main) {
    showToast({ message: t("The main component isn't in this file") })
    return false
  }
  const copy = readLayerRecord(ed, componentInfoOf(ed, instance.guid)?.main?.set ?? main.guid)
  const library = copy?.sourceLibraryKey
  if (library) {
    const name = librariesOf(ed).get().names.get(library)
    const message = () =>
      name ? t('The main component is in {name}', { name }) : t('The main component is in a library')
    openLibraryFile(ed, library, name, sourceIdOf(main) ?? sourceIdOf(copy)).catch(() =>
      showToast({ message: message() }),
    )
    return true
  }
  const place = locateMainComponent(ed, main.guid)
  if (place !== 'here') {
    const onAction = () => void runEngineCommand(ed, 'RESTORE_COMPONENT', { ref: instance.guid })
    const action = { label: t('Restore component'), onAction }
    const message =
      place === 'deleted' ? t('The main component was deleted') : t('The main component is in another file')
    showToast({ message, action })
    return false
  }
  if (!tryEngineCommand(ed, 'GO_TO_MAIN_COMPONENT', { refs: [...instanceIds] })) return false
  const memory: ReturnMemory = { main: main.guid, instances: [...instanceIds] }
  ed.ui.set({ returnToInstance: memory })
  return true
}

function returnToInstance(ed: EditorController): void {
  if (!returnMemoryOf(ed)) return
  ed.ui.set({ returnToInstance: null })
  tryEngineCommand(ed, 'RETURN_TO_INSTANCE', {})
}

/**
 * How long the user can still return to the instance after leaving the main component, in ms. If the user selects the
 * component again within this time, the button reappears.
 */
const RETURN_MEMORY_MS = 30_000

/**
 * After the user has gone from an instance to its main component, shows a "Return to instance" button as long as the
 * selection stays in that component.
 */
export function attachReturnToInstanceToast(ed: EditorController): () => void {
  let toast = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  const back = (event: KeyboardEvent) => {
    if (event.code !== 'KeyK' || !event.ctrlKey || !event.altKey || !(event.metaKey || event.shiftKey)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    returnToInstance(ed)
  }
  const hide = () => {
    if (!toast) return
    dismissToast(toast)
    toast = 0
    window.removeEventListener('keydown', back, true)
  }
  const follow = () => {
    const memory = returnMemoryOf(ed)
    if (!memory) {
      clearTimeout(timer)
      return hide()
    }
    const inMain = ed.selection.some(
      (ref) => ref === memory.main || layerAncestors(ed, ref).some(({ guid }) => guid === memory.main),
    )
    if (inMain && !toast) {
      clearTimeout(timer)
      window.addEventListener('keydown', back, true)
      toast = showToast({
        message: '',
        icon: '24.instance.small',
        duration: 0,
        action: { label: t('Return to instance'), onAction: () => returnToInstance(ed) },
        onDismiss: () => {
          if (returnMemoryOf(ed) === memory) ed.ui.set({ returnToInstance: null })
        },
      })
    } else if (!inMain && toast) {
      hide()
      timer = setTimeout(() => {
        if (returnMemoryOf(ed) === memory) ed.ui.set({ returnToInstance: null })
      }, RETURN_MEMORY_MS)
    }
  }
  const offs = [
    ed.store.subscribe('selection', follow),
    ed.ui.subscribe(follow),
    ed.engine.on('INSTANCE_NAVIGATION', ({ returnTo }) => {
      if (!returnTo && returnMemoryOf(ed)) ed.ui.set({ returnToInstance: null })
    }),
  ]
  return () => {
    for (const off of offs) off()
    clearTimeout(timer)
    hide()
  }
}

// ---------------------------------------------------------------- inserting instances and filling slots

/**
 * Inserts an instance of a component and returns its id, or null if that isn't possible. `canvasPoint` is in canvas
 * pixels; without it the instance is placed in the middle of the view.
 */
export function insertInstance(
  ed: EditorController,
  componentId: string,
  canvasPoint?: { x: number; y: number },
): string | null {
  if (!isInstantiable(readLayerRecord(ed, componentId))) return null
  const point = canvasPoint ? canvasToPagePoint(ed, canvasPoint.x, canvasPoint.y) : ed.engine.viewCenter()
  const parent = canvasPoint && frameForDropAt(ed, canvasPoint.x, canvasPoint.y)
  const args = { main: componentId, ...point, centered: true }
  const inside = parent ? runEngineCommand(ed, 'INSERT_INSTANCE', { ...args, parent }) : null
  // if the frame doesn't accept the instance, it is inserted on the page
  return (inside?.ok ? inside : runEngineCommand(ed, 'INSERT_INSTANCE', args)).created[0] ?? null
}

export interface SlotState {
  ref: string
  children: { guid: string; preferred: boolean }[]
  preferredCount: number
}

/**
 * Returns the key that identifies a component in all files that use it. Creates the key if the component has none yet.
 * The component's id isn't enough, because in another file the same id belongs to another layer.
 */
export const ensureComponentKey = (
  ed: EditorController,
  { id, key }: Pick<ComponentAsset, 'id' | 'key'>,
): string => key || ed.engine.ensureAssetKeys([id])[0]?.key || id
export const isPreferredAsset = (
  asset: Pick<ComponentAsset, 'id' | 'key'>,
  preferred: { key?: string },
): boolean => preferred.key !== undefined && (preferred.key === asset.key || preferred.key === asset.id)

export function readSlotState(ed: EditorController, row: PropertyRow): SlotState | null {
  const { slotRef, def } = row
  if (def.type !== 'SLOT' || !slotRef) return null
  const preferred = def.preferredValues?.instanceSwapValues ?? []
  const ids = ed.engine.readNode(slotRef, { fields: [], childIds: true })?.childIds ?? []
  return {
    ref: slotRef,
    preferredCount: preferred.length,
    children: ids.map((guid) => {
      const main = componentInfoOf(ed, guid)?.main
      const node = main && readLayerRecord(ed, main.set ?? main.ref)
      // read the layer itself, because the list of the file's components doesn't include library components
      const asset = node && { id: node.guid, key: node.key }
      return { guid, preferred: !!asset && preferred.some((each) => isPreferredAsset(asset, each)) }
    }),
  }
}

export function addInstanceToSlot(
  ed: EditorController,
  slot: string,
  asset: Pick<ComponentAsset, 'target'>,
  config?: { stretchChildOnInsert?: boolean },
): boolean {
  return ed.batch('Add instance', () => {
    const { ok, created, refusal } = runEngineCommand(ed, 'INSERT_INSTANCE', {
      main: asset.target,
      parent: slot,
    })
    if (refusal) showRefusal(refusal)
    const parent = created[0] && readLayerRecord(ed, created[0])?.parentIndex?.guid
    const mode = parent && readLayerRecord(ed, parent)?.stackMode
    if (ok && config?.stretchChildOnInsert && (mode === 'HORIZONTAL' || mode === 'VERTICAL'))
      return ed.engine.setProps(created, { stackChildAlignSelf: 'STRETCH' }) === OK
    return ok
  })
}

export const resetSlot = (ed: EditorController, slotId: string) =>
  tryEngineCommand(ed, 'RESET_SLOT', { ref: slotId })
export const clearSlot = (ed: EditorController, slotId: string) =>
  tryEngineCommand(ed, 'CLEAR_SLOT', { ref: slotId })
