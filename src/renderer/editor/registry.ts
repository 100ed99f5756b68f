import type { ComponentType } from 'react'
import type { AgentToolFunctions } from './agents/calls/tool-env.ts'
import { type EditorCommand, registerCommands } from './commands/index.ts'
import type { EditorController } from './controller/controller.ts'
import type { PanelPartName, PanelParts } from './panel/places.ts'
import { runCleanups } from './run-cleanups.ts'
import type { SlotName } from './screen-slots.ts'

/** The editor's main elements, which a service may listen to or measure. */
export interface EditorParts {
  /**
   * The canvas that the engine draws into. If drawing on the GPU fails, a new canvas replaces it; `ed.canvas` is always
   * the current one.
   */
  canvas: HTMLCanvasElement
  /** Contains the canvas and the elements over it. The user can drop files here. */
  area: HTMLElement
  /** The part of the canvas that no panel covers. */
  view: HTMLElement
}

export type Detach = () => void

/**
 * A part of the editor in a separate folder. `features/NAME/index.ts(x)` exports it as `feature`, and the editor loads
 * it from there. Deleting the folder removes the feature.
 */
export interface Feature {
  /**
   * The feature's components, by the name of the slot that they fill. They get no props, and access the open file with
   * `useEditor()`.
   */
  places?: Partial<Record<SlotName, ComponentType>>
  /** The feature's sections of the Design tab, by their slot in `panel/places.ts`. */
  panel?: Partial<PanelParts>
  /** The feature's commands, which keyboard shortcuts, menus and buttons can run. */
  commands?: readonly EditorCommand[]
  /**
   * Loads the feature's tools for agents when they are first needed. Their descriptions are in
   * `src/shared/agents/tools`.
   */
  tools?: () => Promise<AgentToolFunctions>
  /** Starts the feature for an open file, and returns a function that ends it. */
  attach?: (ed: EditorController, parts: EditorParts) => Detach | undefined
}

const features = new Map<string, Feature>()

/** Adds a feature, or replaces the one with this name. Returns a function that removes it. */
export function registerFeature(name: string, feature: Feature): Detach {
  features.set(name, feature)
  const forget = registerCommands(feature.commands ?? [])
  return () => {
    forget()
    if (features.get(name) === feature) features.delete(name)
  }
}

/** Returns the component that fills a slot. If several features fill it, the last registered one wins. */
export function componentForSlot(slot: SlotName): ComponentType | undefined {
  let found: ComponentType | undefined
  for (const feature of features.values()) found = feature.places?.[slot] ?? found
  return found
}

/**
 * Returns the section that fills a slot of the Design tab. If several features fill it, the last registered one wins.
 */
export function panelPartForSlot<Name extends PanelPartName>(slot: Name): PanelParts[Name] | undefined {
  let found: PanelParts[Name] | undefined
  for (const feature of features.values()) found = feature.panel?.[slot] ?? found
  return found
}

/** Returns the function that runs an agent tool, if a feature provides that tool. */
export async function findFeatureTool(toolName: string): Promise<AgentToolFunctions[string] | undefined> {
  const all = await Promise.all([...features.values()].map(({ tools }) => tools?.()))
  return all.find((tools) => tools && Object.hasOwn(tools, toolName))?.[toolName]
}

/**
 * Starts all features for an open file, in the order of their registration. If one fails, the error is logged and the
 * rest still start. Returns a function that ends them all.
 */
export function attachFeatures(ed: EditorController, parts: EditorParts): Detach {
  const detach: Detach[] = []
  for (const [name, feature] of features) {
    try {
      const off = feature.attach?.(ed, parts)
      if (off) detach.push(off)
    } catch (error) {
      console.error(`editor: ${name} didn't start`, error)
    }
  }
  return () => runCleanups(detach)
}
