import { type ComponentType, type ReactNode, useMemo } from 'react'
import { Rail, RailSpacer, ResizeHandle, size } from '../../design/index.ts'
import { useEditor, useUi } from '../controller/hooks.ts'
import type { EditorUiState } from '../controller/ui-state.ts'
import { componentForSlot } from '../registry.ts'
import {
  CANVAS_LAYERS,
  CANVAS_VIEW,
  LEFT_PANELS,
  OVERLAYS,
  PAGE,
  RAIL_END,
  RAIL_TOP,
  RIGHT_PANELS,
  type Slot,
  type SlotName,
} from '../screen-slots.ts'
import { SlotErrorBoundary } from './SlotErrorBoundary.tsx'

/** Renders the components that features provide for the slots of the editor, such as its panels. */

type Slots = readonly (Slot & { name: SlotName })[]

/** Renders the component in a slot. If it fails, only this slot becomes empty. */
export const renderSlot = (name: SlotName, Component: ComponentType): ReactNode => (
  <SlotErrorBoundary key={name} name={name}>
    <Component />
  </SlotErrorBoundary>
)

/**
 * Returns the names of the visible slots, joined to one string. Components only render again when this string changes.
 */
const visibleSlotNames = (slots: Slots, ui: EditorUiState) =>
  slots
    .filter((slot) => !slot.when || slot.when(ui))
    .map((slot) => slot.name)
    .join(' ')

/** Returns the visible slots for which a feature provides a component, each with that component. */
export function useFilledSlots(slots: Slots): [SlotName, ComponentType][] {
  const names = useUi((ui) => visibleSlotNames(slots, ui))
  return useMemo(
    () =>
      (names.split(' ').filter(Boolean) as SlotName[]).flatMap((name): [SlotName, ComponentType][] => {
        const found = componentForSlot(name)
        return found ? [[name, found]] : []
      }),
    [names],
  )
}

function SlotContents({ slots }: { slots: Slots }) {
  return useFilledSlots(slots).map(([name, Part]) => renderSlot(name, Part))
}

const arePanelsDocked = (ui: EditorUiState) => !ui.uiHidden && !ui.uiMinimized

function rightPanelWidthKey({ mode, socialSideTab, versionDialog }: EditorUiState) {
  if (mode === 'dev') return 'devRightWidth'
  if (mode !== 'social') return 'rightWidth'
  // the width of the phone preview depends on the panel's height, so this panel doesn't share its width with the others
  return socialSideTab === 'prototype' && !versionDialog ? 'socialPreviewWidth' : 'socialRightWidth'
}

/** The resizable panel at one side of the canvas. If several slots could be shown, only the first one is rendered. */
function SidePanel({ side, slots }: { side: 'left' | 'right'; slots: Slots }) {
  const ed = useEditor()
  // the width is stored separately for each kind of panel, because code needs more space than fields do
  const key = useUi((ui) => (side === 'left' ? 'leftWidth' : rightPanelWidthKey(ui)))
  const usual = key === 'devRightWidth' ? size['dev-panel'] : size.panel
  const width = useUi((ui) => ui[key]) ?? usual
  const [shown] = useFilledSlots(slots)
  if (!shown) return null
  return (
    <div className="editor-panel" data-side={side} style={{ width }}>
      {renderSlot(...shown)}
      {key !== 'socialPreviewWidth' && (
        <ResizeHandle
          side={side === 'left' ? 'right' : 'left'}
          value={width}
          defaultValue={usual}
          onChange={(next) => ed.ui.set({ [key]: next })}
        />
      )}
    </div>
  )
}

/**
 * The content of the right panel, without the panel around it. While the panels are minimised, it floats over the
 * canvas.
 */
export function RightPanelContent() {
  const [shown] = useFilledSlots(RIGHT_PANELS)
  return shown ? renderSlot(...shown) : null
}

export function LeftSidebar() {
  const shown = useUi(arePanelsDocked)
  const minimized = useUi((ui) => ui.navMinimized === true)
  if (!shown) return null
  return (
    <>
      {!minimized && (
        <Rail className="editor-rail" labels={false}>
          <SlotContents slots={RAIL_TOP} />
          <RailSpacer />
          <SlotContents slots={RAIL_END} />
        </Rail>
      )}
      <SidePanel side="left" slots={LEFT_PANELS} />
    </>
  )
}

export function RightSidebar() {
  return useUi(arePanelsDocked) ? <SidePanel side="right" slots={RIGHT_PANELS} /> : null
}

export const CanvasLayers = () => <SlotContents slots={CANVAS_LAYERS} />
export const CanvasViewContents = () => <SlotContents slots={CANVAS_VIEW} />
export const Overlays = () => <SlotContents slots={OVERLAYS} />

/**
 * The components that don't need an open file, such as the settings. They are shown even while a file is still opening.
 */
export const PageSlots = () =>
  PAGE.map(({ name }) => {
    const found = componentForSlot(name)
    return found ? renderSlot(name, found) : null
  })
