/*
 * Turns the `targets` of a tween into layer ids and collects a warning for each entry that leads
 * to no usable layer. An entry that looks like an id is only compared with ids; other text is
 * tried as a path and, if no path fits, as a full name. Malformed input throws, whereas a missing
 * layer just adds a warning, so the other entries still count.
 */
import { throwScriptError } from './parse-values.ts'

export interface ScriptLayer {
  id: string
  name: string
  parent: string | null
}

const LAYER_ID_PATTERN = /^\d+[:-]\d+$/

/**
 * Finds the layers of a design that a tween refers to by id, name or path of names. `layers` must start with the design
 * and contain each layer before its children.
 */
export function findTargetLayers(
  layers: readonly ScriptLayer[],
  targets: unknown,
  inputPath: string,
): { ids: string[]; warnings: string[] } {
  const listed: unknown[] = Array.isArray(targets) ? targets : [targets]
  if (listed.length === 0 || !listed.every((each) => typeof each === 'string' && each.trim()))
    return throwScriptError(
      `${inputPath}: a layer id ("12:34"), a layer name ("Title"), a path ("Card/Title", "Cards/*") or a list of them`,
    )
  const [root, ...candidates] = layers
  const ids = new Set<string>()
  const warnings: string[] = []
  for (const entry of (listed as string[]).map((each) => each.trim())) {
    if (LAYER_ID_PATTERN.test(entry)) {
      const id = entry.replace('-', ':')
      if (id === root?.id)
        warnings.push(
          `${inputPath}: ${entry} is the top-level frame — it is the timeline; animate its layers (or wrap them in a frame)`,
        )
      else if (candidates.some((layer) => layer.id === id)) ids.add(id)
      else warnings.push(`${inputPath}: ${entry} isn't a layer of this frame`)
      continue
    }
    const path = findLayersByPath(candidates, entry)
    // "Button / Back" is also a valid path. Only if no layer "Button" has a child "Back" is the
    // whole text compared as one name.
    const found = path.length > 0 ? path : findLayersByName(candidates, entry)
    if (found.length === 0) warnings.push(`${inputPath}: no layer named "${entry}" in this frame`)
    for (const { id } of found) ids.add(id)
  }
  return { ids: [...ids], warnings }
}

/** Finds layers by their full name, which may contain slashes, as in "Button / Primary". `*` matches any text. */
function findLayersByName(layers: readonly ScriptLayer[], namePattern: string): readonly ScriptLayer[] {
  const [begin = '', ...parts] = namePattern.toLowerCase().split('*')
  const end = parts.pop()
  return layers.filter(({ name }) => {
    const own = name.trim().toLowerCase()
    if (end === undefined) return own === begin
    if (!own.startsWith(begin) || !own.endsWith(end)) return false
    let at = begin.length
    for (const part of parts) {
      const next = own.indexOf(part, at)
      if (next < 0) return false
      at = next + part.length
    }
    // The end must not reuse characters that are already matched: "ab*ba" doesn't match "aba",
    // because 2 + 2 is more than 3.
    return at + end.length <= own.length
  })
}

function findLayersByPath(layers: readonly ScriptLayer[], path: string): readonly ScriptLayer[] {
  const [first, ...parts] = path
    .split('/')
    .map((part) => part.trim())
    .filter(Boolean)
  if (!first) return []
  const alike = (part: string) => (layer: ScriptLayer) =>
    part === '*' || layer.name.toLowerCase() === part.toLowerCase()
  const exact = layers.filter(({ name }) => first === '*' || name === first)
  // Case is ignored only if no layer has exactly this spelling, so "title" can pick one layer
  // although another is called "Title".
  let found = exact.length > 0 ? exact : layers.filter(alike(first))
  for (const part of parts) {
    const around = new Set(found.map(({ id }) => id))
    found = layers.filter((layer) => layer.parent && around.has(layer.parent) && alike(part)(layer))
  }
  return found
}
