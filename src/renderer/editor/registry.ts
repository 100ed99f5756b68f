import type { ComponentType } from 'react'
import type { AgentRuns } from './agents/calls/env.ts'
import { type EditorCommand, registerCommands } from './commands/index.ts'
import type { EditorController } from './controller/controller.ts'
import { endAll } from './ends.ts'
import type { PanelPartName, PanelParts } from './panel/places.ts'
import type { PlaceName } from './places.ts'

/** The elements of the editor's frame that a service may listen on or measure. */
export interface EditorParts {
  /** The canvas the engine draws into. After a graphics fallback `ed.canvas` names the new one. */
  canvas: HTMLCanvasElement
  /** Holds the canvas and its layers; drops land here. */
  area: HTMLElement
  /** The part of the canvas that no panel covers. */
  view: HTMLElement
}

export type Detach = () => void

/**
 * A part of the editor that lives in a folder of its own: `features/NAME/index.ts(x)` exports one as
 * `feature`, and the editor finds it there. Deleting the folder takes the feature out.
 */
export interface Feature {
  /** Components by the place they stand in. They take no properties and read `useEditor()`. */
  places?: Partial<Record<PlaceName, ComponentType>>
  /** Sections of the Design tab; `panel/places.ts` lists them. */
  panel?: Partial<PanelParts>
  /** What keys, menus and buttons can ask of it. */
  commands?: readonly EditorCommand[]
  /** What agents can do with it, loaded when they first ask. Their texts stand in `src/shared/agents/tools`. */
  tools?: () => Promise<AgentRuns>
  /** Starts the feature's service for an open file and returns what ends it. */
  attach?: (ed: EditorController, parts: EditorParts) => Detach | undefined
}

const features = new Map<string, Feature>()

/** Adds a feature, or replaces the one of that name. Returns what takes it out again. */
export function register(name: string, feature: Feature): Detach {
  features.set(name, feature)
  const forget = registerCommands(feature.commands ?? [])
  return () => {
    forget()
    if (features.get(name) === feature) features.delete(name)
  }
}

/** The component in a place: of two features that claim one, the later registered stands there. */
export function componentIn(place: PlaceName): ComponentType | undefined {
  let found: ComponentType | undefined
  for (const feature of features.values()) found = feature.places?.[place] ?? found
  return found
}

/** The section in a place of the Design tab, in the same way. */
export function panelPart<Name extends PanelPartName>(name: Name): PanelParts[Name] | undefined {
  let found: PanelParts[Name] | undefined
  for (const feature of features.values()) found = feature.panel?.[name] ?? found
  return found
}

/** What a tool does that a feature brings. */
export async function toolOfFeatures(name: string): Promise<AgentRuns[string] | undefined> {
  const all = await Promise.all([...features.values()].map(({ tools }) => tools?.()))
  return all.find((tools) => tools && Object.hasOwn(tools, name))?.[name]
}

/** Attaches every feature, in the order they registered. One that fails is logged; the rest go on. */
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
  return () => endAll(detach)
}
