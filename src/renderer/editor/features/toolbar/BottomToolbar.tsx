import { useCallback, useEffect, useState, useSyncExternalStore } from 'react'
import { size } from '../../../../shared/design/tokens.ts'
import { type EditorModeId, EditorToolbar, type ToolId, toolGroupOf } from '../../../design/index.ts'
import { isToolAllowed } from '../../commands/allowed-tools.ts'
import { isCustomBinding } from '../../commands/bindings.ts'
import {
  COMMANDS_BY_ID,
  onCommandsChanged,
  requireCommand,
  runEditorCommand,
  shortcutOf,
  useShortcutSettings,
} from '../../commands/index.ts'
import { TOOL_IDS, toolbarToolOf } from '../../commands/tool-ids.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useStoreSlice, useTopic, useUi } from '../../controller/hooks.ts'
import { setMode } from '../../controller/modes.ts'
import { componentForSlot } from '../../registry.ts'
import { TOOL_SETTINGS, TOOLBAR_SLOT } from '../../screen-slots.ts'
import { renderSlot, useFilledSlots } from '../../shell/Slots.tsx'
import { availableModes } from './modes.ts'
import { PathToolbar, usePathTool } from './PathToolbar.tsx'
import './toolbar.css'
import { VectorToolbar } from './VectorToolbar.tsx'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    actionsOpen?: boolean
  }
}

const unavailableToolIds = () => TOOL_IDS.filter((id) => !COMMANDS_BY_ID.has(`tool.${id}`)).join(' ')

/**
 * The minimum canvas width in px at which toolbar buttons have labels. On a narrower canvas, the labels are hidden, and
 * the toolbars may need several rows.
 */
const LABELS_MIN_WIDTH = 680
/** The minimum canvas width in px at which toolbars are shown at all. */
const TOOLBAR_MIN_WIDTH = 80

/**
 * Measures the part of the canvas that no panel covers, because the toolbars are centred in it. `offset` is the
 * distance in px from the centre of the window to the centre of this part.
 */
function useCanvasCenterAndWidth(): { offset: number; width: number } {
  const [room, setRoom] = useState({ offset: 0, width: innerWidth })
  useEffect(() => {
    const view = document.querySelector('[data-canvas-view]')
    if (!view) return
    const measure = () => {
      const { left, width } = view.getBoundingClientRect()
      const next = { offset: Math.round(left + width / 2 - innerWidth / 2), width }
      setRoom((now) => (now.offset === next.offset && now.width === next.width ? now : next))
    }
    const observer = new ResizeObserver(measure)
    observer.observe(view)
    addEventListener('resize', measure)
    return () => {
      observer.disconnect()
      removeEventListener('resize', measure)
    }
  }, [])
  return room
}

/**
 * Keeps the space for the toolbars up to date when their height changes: toasts appear above them, and the engine knows
 * how much of the canvas they cover. Returns a function that ends this.
 */
function reserveSpaceForToolbars(toolbars: HTMLElement, { engine }: EditorController): () => void {
  const observer = new ResizeObserver(() => {
    const height = toolbars.offsetHeight + size['toolbar-bottom']
    document.body.style.setProperty('--toast-bottom', `${height + 8}px`)
    if (!engine.destroyed) engine.setBottomBar(height)
  })
  observer.observe(toolbars)
  return () => {
    observer.disconnect()
    document.body.style.removeProperty('--toast-bottom')
    if (!engine.destroyed) engine.setBottomBar(0)
  }
}

/** Returns the tool shortcuts that the user has changed. The toolbar already knows the default ones. */
function useCustomToolShortcuts(): Partial<Record<ToolId | 'actions', string | null>> {
  const { bindings } = useShortcutSettings()
  const own = ([...TOOL_IDS, 'actions'] as const).filter(
    (id) => isCustomBinding(`tool.${id}`, bindings) && COMMANDS_BY_ID.has(`tool.${id}`),
  )
  return Object.fromEntries(own.map((id) => [id, shortcutOf(requireCommand(`tool.${id}`)) ?? null]))
}

function useToolSettingsComponent() {
  const name = useUi(
    (ui) =>
      TOOL_SETTINGS.find((slot) => (!('when' in slot) || slot.when(ui)) && componentForSlot(slot.name))?.name,
  )
  return name && componentForSlot(name)
}

/**
 * The tools at the bottom of the canvas. A second bar above them has settings of the current tool, or tools for the
 * path that is being edited.
 */
export function BottomToolbar() {
  const ed = useEditor()
  const path = usePathTool(ed.engine)
  const editing = useStoreSlice(ed.vector.state, (state) => state.active)
  const Settings = useToolSettingsComponent()
  const { offset, width } = useCanvasCenterAndWidth()
  const isAboveShortcuts = useUi((ui) => ui.shortcutsOpen === true)
  const toolbarRef = useCallback(
    (bars: HTMLElement | null) => (bars ? reserveSpaceForToolbars(bars, ed) : undefined),
    [ed],
  )
  if (width < TOOLBAR_MIN_WIDTH) return null
  return (
    <div
      ref={toolbarRef}
      className="editor-toolbars"
      data-raised={isAboveShortcuts ? '' : undefined}
      data-narrow={width < LABELS_MIN_WIDTH ? '' : undefined}
      style={{ translate: `calc(-50% + ${offset}px) 0`, maxWidth: width }}
    >
      {path ? <PathToolbar tool={path} /> : editing ? <VectorToolbar /> : Settings && <Settings />}
      <MainToolbar />
    </div>
  )
}

function MainToolbar() {
  const ed = useEditor()
  const mode = useUi((ui) => ui.mode ?? 'design')
  const placing = useUi((ui) => Array.isArray(ui.placingImages) && ui.placingImages.length > 0)
  const actionsOpen = useUi((ui) => ui.actionsOpen === true)
  const viewOnly = useUi((ui) => ui.viewOnly === true)
  const engineTool = useTopic(ed.store, 'tool', (store) => store.tool)
  const missing = useSyncExternalStore(onCommandsChanged, unavailableToolIds).split(' ') as ToolId[]
  const shortcuts = useCustomToolShortcuts()
  const [groupTools, setGroupTools] = useState<Record<string, ToolId>>({})

  const tool = placing ? 'image' : toolbarToolOf(engineTool)
  const group = toolGroupOf(tool, mode)
  if (group && groupTools[group] !== tool) setGroupTools({ ...groupTools, [group]: tool })

  const choose = (id: ToolId) => {
    if (!isToolAllowed(id, mode, viewOnly)) return
    const chosenGroup = toolGroupOf(id, mode)
    if (chosenGroup) setGroupTools({ ...groupTools, [chosenGroup]: id })
    runEditorCommand(ed, `tool.${id}`)
  }
  const switchTo = (next: EditorModeId) => {
    const hasCommand = next === 'draw' || next === 'motion'
    if (hasCommand) runEditorCommand(ed, `view.switch-to-${next}`)
    else setMode(ed, next)
  }
  const modes = availableModes(ed)
  const [slot] = useFilledSlots(TOOLBAR_SLOT)
  return (
    <EditorToolbar
      tool={tool}
      groupTools={groupTools}
      missingTools={missing}
      disabledTools={TOOL_IDS.filter((id) => !isToolAllowed(id, mode, viewOnly))}
      onTool={choose}
      onActions={COMMANDS_BY_ID.has('tool.actions') ? () => runEditorCommand(ed, 'tool.actions') : undefined}
      actionsActive={actionsOpen}
      mode={mode}
      modes={modes.length > 1 ? modes : []}
      onMode={switchTo}
      shortcuts={shortcuts}
      slot={slot && renderSlot(...slot)}
    />
  )
}
