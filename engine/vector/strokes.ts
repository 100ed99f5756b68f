/*
 * Changes the strokes of layers: their end caps, their width along the path, and whether they are
 * plain, dynamic or drawn with a brush. Commands that touch the path itself work on stored nodes,
 * while those that only set stroke fields also accept layers inside instances. Brushes are nodes
 * on the document's internal page. A built-in brush is looked up there by name and type and added
 * when it is missing, both by the brush command and by the call that installs one. Another call
 * previews a brush without writing to the document.
 */
import {
  type ArgumentValues,
  list,
  members,
  number,
  oneOf,
  optional,
  layerRefs as REFS,
  text,
  valuesByName,
} from '../../src/shared/calls/arguments.ts'
import { canBeOpenPath } from '../../src/shared/document/layer-kinds.ts'
import { IDENTITY_MATRIX } from '../../src/shared/geometry/matrix.ts'
import { BUILTIN_BRUSHES, findBuiltinBrush } from '../../src/shared/look/builtin-brushes.ts'
import {
  DYNAMIC_STROKE_DEFAULTS,
  DYNAMIC_STROKE_RANGES,
  SCATTER_STROKE_DEFAULTS,
  SCATTER_STROKE_RANGES,
  STROKE_END_SHAPES,
} from '../../src/shared/look/option-ranges.ts'
import {
  joinPaths,
  PathBuilder,
  type PathData,
  parseAbsoluteSvgPath,
} from '../../src/shared/look/path-data.ts'
import {
  parseWidthPoints,
  presetWidthPoints,
  reverseWidthPoints,
} from '../../src/shared/look/stroke-width-profile.ts'
import type { BrushType, NodeChange, StrokeCap } from '../../src/shared/schema/index.ts'
import { defineCommand, defineLayerCommand } from '../commands/command.ts'
import type { DocNode } from '../doc/node.ts'
import type { EnginePixels } from '../engine.ts'
import { drawPixels } from '../export/pixels.ts'
import { unbranchedLines } from '../geom/network-lines.ts'
import { unitePaths } from '../geom/path-operations.ts'
import type { Hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { scatterArtworkAlong, stretchArtworkAlong } from '../look/brush.ts'
import { fillPath } from '../look/draw-shapes.ts'
import { kit, kitLoaded, setKit } from '../look/kit.ts'
import { outlineOf } from '../look/outline.ts'
import type { Write } from '../steps/write.ts'
import { paintedAreasOf } from './flatten.ts'
import { networkFromPath, networkLayerFields } from './network.ts'
import { editableNetwork, networkFieldsKeepingBox, StyleTable, strokeCapsOf } from './path-styles.ts'
import { resolveTargetLayers } from './target-layers.ts'

type Args = Record<string, unknown>

/**
 * Returns the numbers in `values` that have an entry in `ranges`, limited to their range. Missing and invalid ones are
 * left out.
 */
function readClampedNumbers<K extends string>(
  values: unknown,
  ranges: Readonly<Record<K, readonly [number, number]>>,
) {
  const out: Partial<Record<K, number>> = {}
  if (typeof values !== 'object' || values === null) return out
  // Going through the keys of `ranges` instead of those of `values` drops unknown settings. With a
  // range of 0 to 10, a value of 15 becomes 10, while NaN and infinite values are left out instead
  // of limited.
  for (const key of Object.keys(ranges) as K[]) {
    const value = (values as Args)[key]
    if (typeof value === 'number' && Number.isFinite(value)) {
      out[key] = Math.min(ranges[key][1], Math.max(ranges[key][0], value))
    }
  }
  return out
}

const cap = optional(oneOf(...STROKE_END_SHAPES.map(({ value }) => value)))

/**
 * Sets the caps at the two ends of each path. Equal caps are stored once on the layer, and
 * different ones in the styles of the first and last vertex. The command is refused only if no
 * target has caps at all. A target without an editable network or a line in it is skipped.
 */
function setEndCaps(
  engine: EngineInstance,
  { start, end }: { start?: StrokeCap; end?: StrokeCap },
  refs: readonly string[],
): void {
  const nodes = resolveTargetLayers(engine, refs).filter((n) => strokeCapsOf(n) !== null)
  if (nodes.length === 0) engine.refuse({ code: 'needs-path' })
  engine.write('End points', (write) => {
    for (const node of nodes) {
      const now = strokeCapsOf(node)
      // An end that isn't passed keeps its present cap, so changing only the start can also make
      // both ends equal or different.
      const next = { start: start ?? now?.start, end: end ?? now?.end } as {
        start: StrokeCap
        end: StrokeCap
      }
      const net = editableNetwork(node)
      // Only the first unbranched line of the network gets the caps. Further lines keep theirs.
      const chain = net && unbranchedLines(net)[0]
      if (!net || !chain) continue
      const table = new StyleTable(node)
      const [first, last] = [chain.vertices[0], chain.vertices[chain.vertices.length - 1]]
      const same = next.start === next.end
      const style = (vertex: number, value: StrokeCap) => {
        const v = net.vertices[vertex]
        // When both ends are equal, the vertices lose their own cap, since the layer's `strokeCap`
        // now holds the value and a leftover vertex cap would contradict it.
        v.style = table.findOrAddStyle(v.style, { strokeCap: same ? undefined : value })
      }
      style(first, next.start)
      style(last, next.end)
      // A LINE with equal caps needs no vertex styles, so its vector data is cleared instead of
      // being written out as a network.
      const plainLine = same && node.type === 'LINE'
      write.set(node, {
        ...(plainLine ? { vectorData: undefined } : networkFieldsKeepingBox(engine, node, net, table)),
        ...(same ? { strokeCap: next.start } : {}),
      })
    }
  })
}

/**
 * Returns the layers whose stroke to change. These may be inside an instance: unlike a shape, a stroke can be
 * overridden there.
 */
function requireNonPageLayers(engine: EngineInstance, refs: readonly string[]): Layer[] {
  const layers = refs.flatMap((ref) => engine.doc.layer(ref) ?? []).filter((l) => l.get('type') !== 'CANVAS')
  if (layers.length === 0) engine.refuse({ code: 'nothing-selected' })
  return layers
}

/**
 * A layer whose outline has no line counts as unbranched, and its network isn't even requested.
 */
function hasBranches(layer: Layer): boolean {
  const net = outlineOf(layer).line.verbs.length > 0 && editableNetwork(layer)
  return !!net && unbranchedLines(net).length > 1
}

/** Whether the stroke width can vary along a layer's path. Dashed, wavy and branching strokes don't support this. */
const supportsWidthProfile = (layer: Layer): boolean =>
  layer.get('strokePaints').length > 0 &&
  !layer.get('dashPattern')?.length &&
  !layer.get('dynamicStrokeSettings') &&
  !hasBranches(layer)

/**
 * Checks for branches right away and returns the function that does the writing. Callers build it
 * as an argument of `it.write`, so the check runs before the write starts. One branching layer is
 * enough to refuse the change for all of them.
 */
function createWidthProfileWriter(
  engine: EngineInstance,
  layers: readonly Layer[],
  newWidthPoints: (layer: Layer) => NodeChange['variableWidthPoints'],
) {
  if (layers.some(hasBranches)) engine.refuse({ code: 'branching-path' })
  return (write: Write) => {
    for (const layer of layers) write.setVisibleFields(layer, { variableWidthPoints: newWidthPoints(layer) })
  }
}

/**
 * Spread this first when setting a kind of stroke, and put the fields of the new kind after it.
 * That way a layer never keeps, for example, a brush next to dynamic settings.
 */
const OTHER_KINDS = {
  strokeBrush: undefined,
  dynamicStrokeSettings: undefined,
  scatterStrokeSettings: undefined,
  stretchStrokeSettings: undefined,
}

const optionalNumbers = (ranges: object) => optional(valuesByName(number(), Object.keys(ranges).join(', ')))
const OF_BRUSH = {
  stretch: optional(
    members({
      direction: optional(oneOf('FORWARD', 'BACKWARD')),
      orientation: optional(oneOf('FORWARD', 'REVERSE')),
    }),
  ),
  scatter: optionalNumbers(SCATTER_STROKE_RANGES),
}

/**
 * Returns the layer's own brush settings with the given changes. Settings that the layer doesn't override stay unset,
 * so that they follow later changes of the brush.
 */
function brushSettingsFields(layer: Layer, settings: ArgumentValues<typeof OF_BRUSH>): Partial<NodeChange> {
  // `direction` is only a fallback for `orientation`. BACKWARD and REVERSE mean the same here, so
  // a direction of BACKWARD is stored as the orientation REVERSE.
  const { direction, orientation = direction } = settings.stretch ?? {}
  const back = orientation === 'BACKWARD' || orientation === 'REVERSE'
  // Changes win over the layer's own values, and values that aren't mentioned stay. If both are
  // empty, the field is stored as undefined instead of an empty object.
  const scatter = {
    ...layer.get('scatterStrokeSettings'),
    ...readClampedNumbers(settings.scatter, SCATTER_STROKE_RANGES),
  }
  return {
    stretchStrokeSettings: orientation
      ? { orientation: back ? 'REVERSE' : 'FORWARD' }
      : layer.get('stretchStrokeSettings'),
    scatterStrokeSettings: Object.keys(scatter).length ? scatter : undefined,
  }
}

const commands: Hooks['commands'] = {
  SET_END_CAPS: defineCommand('End points', { refs: REFS, start: cap, end: cap }, setEndCaps, (it, refs) =>
    refs.some((ref) => canBeOpenPath(it.doc.node(ref)?.type)),
  ),
  SET_WIDTH_PROFILE: defineCommand(
    'Width profile',
    {
      refs: REFS,
      profile: optional(text('a name, unless there are points')),
      points: optional(
        list(
          members({ position: number('0 to 1'), ascent: optional(number()), descent: optional(number()) }),
        ),
      ),
    },
    (it, { profile = 'UNIFORM', points: given }, refs) => {
      // Points win over a profile name, and without either the UNIFORM preset applies. If no
      // points come out, the field is set to undefined below, which takes the profile off the
      // layer.
      const points = given ? parseWidthPoints(given) : presetWidthPoints(profile)
      it.write(
        'Width profile',
        createWidthProfileWriter(it, requireNonPageLayers(it, refs), () =>
          points.length ? points : undefined,
        ),
      )
    },
    (it, refs) => refs.length > 0 && it.layers(refs).every(supportsWidthProfile),
  ),
  FLIP_WIDTH_POINTS: defineLayerCommand('Flip width', {}, (it, _args, refs) => {
    // Layers without width points are left out, as there is nothing to reverse. The command is
    // refused only if none remains.
    const layers = requireNonPageLayers(it, refs).filter((l) => l.get('variableWidthPoints')?.length)
    if (layers.length === 0) it.refuse({ code: 'nothing-to-apply' })
    it.write(
      'Flip width',
      createWidthProfileWriter(it, layers, (l) =>
        reverseWidthPoints(parseWidthPoints(l.get('variableWidthPoints'))),
      ),
    )
  }),
  SET_STROKE_KIND: defineLayerCommand(
    'Stroke style',
    { kind: optional(oneOf('BASIC', 'DYNAMIC')), dynamic: optionalNumbers(DYNAMIC_STROKE_RANGES) },
    (it, args, refs) => {
      // Passing dynamic settings without a kind also selects the dynamic stroke. An explicit BASIC
      // wins over such settings, and with neither argument the stroke becomes basic.
      const dynamic = args.kind === 'DYNAMIC' || (args.kind === undefined && args.dynamic !== undefined)
      it.write('Stroke style', (write) => {
        for (const layer of requireNonPageLayers(it, refs)) {
          // Later spreads win: the defaults fill the gaps, the layer's present settings override
          // them, and the passed numbers override both.
          const settings = {
            ...DYNAMIC_STROKE_DEFAULTS,
            ...layer.get('dynamicStrokeSettings'),
            ...readClampedNumbers(args.dynamic, DYNAMIC_STROKE_RANGES),
          }
          write.setVisibleFields(layer, {
            ...OTHER_KINDS,
            dynamicStrokeSettings: dynamic ? settings : undefined,
          })
        }
      })
    },
  ),
  SET_STROKE_BRUSH: defineLayerCommand(
    'Brush',
    { brush: text('a brush of the file, or the name of a built-in one'), ...OF_BRUSH },
    (it, args, refs) => {
      // The layers are resolved before the write, so a selection without usable layers is refused
      // before a built-in brush could be added to the file.
      const layers = requireNonPageLayers(it, refs)
      it.write('Brush', (write) => {
        const brush = findOrInstallBrush(it, write, args.brush)
        if (!brush) return it.refuse({ code: 'not-found' })
        // A brush without a type counts as a stretch brush, so for it the scatter settings are the
        // ones to clear.
        const other = brush.get('brushType') === 'SCATTER' ? 'stretchStrokeSettings' : 'scatterStrokeSettings'
        for (const layer of layers) {
          // `[other]` has to come last, because `brushSettingsFields` also returns the layer's old
          // settings for the other type of brush.
          const own = { ...brushSettingsFields(layer, args), [other]: undefined }
          write.setVisibleFields(layer, { ...OTHER_KINDS, strokeBrush: brush.guid, ...own })
        }
      })
    },
  ),
  SET_BRUSH_SETTINGS: defineLayerCommand('Brush', OF_BRUSH, (it, args, refs) => {
    const layers = requireNonPageLayers(it, refs).filter((l) => l.get('strokeBrush'))
    if (layers.length === 0) it.refuse({ code: 'nothing-to-apply' })
    it.write('Brush', (write) => {
      for (const layer of layers) write.setVisibleFields(layer, brushSettingsFields(layer, args))
    })
  }),
  CREATE_BRUSH: defineLayerCommand(
    'Create brush',
    { type: optional(oneOf('STRETCH', 'SCATTER')) },
    (it, { type = 'STRETCH' }, refs) => {
      const nodes = resolveTargetLayers(it, refs)
      // The page matrix brings all painted areas into one coordinate space, so that layers with
      // different parents keep their arrangement in the artwork.
      const paths = nodes.flatMap((n) => paintedAreasOf(n, it.doc.pageMatrix(n)).map((p) => p.path))
      // If the union gives no result, the separate paths are joined into one path as they are.
      const artwork = unitePaths(kit(), paths) ?? joinPaths(paths)
      if (artwork.verbs.length === 0) it.refuse({ code: 'needs-path' })
      return it.write('Create brush', (write) => {
        // The backmost layer names the brush. `nodes[0]` exists because `resolveTargetLayers`
        // refuses an empty result.
        const brush = addBrush(it, write, uniqueBrushName(it, nodes[0].get('name') || 'Brush'), type, artwork)
        if (!brush) return it.refuse({ code: 'not-found' })
        return [brush.key]
      })
    },
  ),
}

/**
 * Returns the brush with this ID, or a built-in brush by its key. A built-in brush is added to the file when it is
 * first used.
 */
function findOrInstallBrush(engine: EngineInstance, write: Write, brushId: string): DocNode | null {
  const node = engine.doc.node(brushId)
  // A node with this ID settles the matter: if it isn't a brush, the result is null and the
  // built-in brushes aren't tried.
  if (node) return node.type === 'BRUSH' ? node : null
  const builtin = findBuiltinBrush(brushId)
  const artwork = builtin && parseAbsoluteSvgPath(builtin.artwork())
  if (!builtin || !artwork) return null
  // Looking for an installed copy first keeps repeated use of a built-in brush from adding it
  // again.
  return (
    findInstalledBrush(engine, builtin.name, builtin.type) ??
    addBrush(engine, write, builtin.name, builtin.type, artwork, builtin.settings)
  )
}

/** Returns the brush with this name and type if the file already has one. */
const findInstalledBrush = (engine: EngineInstance, name: string, type: BrushType): DocNode | undefined =>
  brushesOf(engine).find(
    (brush) => brush.get('name') === name && (brush.get('brushType') ?? 'STRETCH') === type,
  )

/**
 * Returns an unused name for a new brush, based on `name`. Built-in brushes are found by their name, so a new brush
 * must not have the same name as a built-in one.
 */
function uniqueBrushName(engine: EngineInstance, name: string): string {
  const taken = new Set([
    ...brushesOf(engine).map((brush) => brush.get('name')),
    ...BUILTIN_BRUSHES.map((b) => b.name),
  ])
  let free = name
  // Numbering starts at 2. If "Ink" and "Ink 2" are taken, the loop tries both and stops at "Ink
  // 3".
  for (let n = 2; taken.has(free); n++) free = `${name} ${n}`
  return free
}

/** Adds a brush to the hidden page that also stores the file's styles and variables. */
function addBrush(
  engine: EngineInstance,
  write: Write,
  name: string,
  type: BrushType,
  artwork: PathData,
  settings?: Args,
): DocNode | null {
  // Without an internal page nothing is created and the result is null, which callers have to
  // handle: the commands refuse, and `installBrush` passes the null on.
  const parent = engine.doc.internalPage
  return (
    parent &&
    write.create(parent, {
      type: 'BRUSH',
      name,
      brushType: type,
      ...networkLayerFields(engine.doc, networkFromPath(artwork), IDENTITY_MATRIX),
      ...(type === 'SCATTER'
        ? {
            scatterStrokeSettings: {
              ...SCATTER_STROKE_DEFAULTS,
              ...readClampedNumbers(settings, SCATTER_STROKE_RANGES),
            },
          }
        : {}),
    })
  )
}

const brushesOf = (engine: EngineInstance): DocNode[] =>
  (engine.doc.internalPage?.nodes ?? []).filter((n) => n.type === 'BRUSH')

const parseArtwork = (artwork: unknown): PathData | null =>
  typeof artwork === 'string' ? parseAbsoluteSvgPath(artwork) : null

/**
 * Renders a preview of a brush along an S-shaped line, in black on a transparent background. Returns null if the brush
 * has no artwork.
 */
function renderBrushPreview(
  engine: EngineInstance,
  brushOrArtwork: unknown,
  width: number,
  height: number,
  weight: number,
): EnginePixels | null {
  // The drawing helpers use the shared kit, so it has to be set before the first of them runs.
  if (!kitLoaded()) setKit(engine.kit)
  // Both sides are whole pixels from 1 to 4096: a width of 0 becomes 1, and 5000 becomes 4096.
  const w = Math.min(4096, Math.max(1, Math.round(width)))
  const h = Math.min(4096, Math.max(1, Math.round(height)))
  const { brush, artwork, type, settings } = (brushOrArtwork ?? {}) as Args
  const node = typeof brush === 'string' ? engine.doc.node(brush) : null
  // A stored brush wins over passed artwork. An ID that finds no node falls back to the artwork.
  const art = node ? outlineOf(node).fill : parseArtwork(artwork)
  if (!art?.verbs.length) return null
  // The ends stay `weight` away from the left and right edges to leave room for the ink. At 200 by
  // 80 with weight 10, the line runs from (10, 60) to (190, 20), and its control points at y -20
  // and 100 bend it into the S.
  const path = new PathBuilder()
    .moveTo(weight, h * 0.75)
    .cubicTo(w / 3, -h / 4, (w * 2) / 3, h * 1.25, w - weight, h / 4)
    .path()
  const scatter = (node?.get('brushType') ?? type) === 'SCATTER'
  // A stored brush's own settings are used as they are, while passed ones are limited to their
  // ranges. The defaults fill in whatever is missing from either.
  const own = node?.get('scatterStrokeSettings') ?? readClampedNumbers(settings, SCATTER_STROKE_RANGES)
  const ink = scatter
    ? scatterArtworkAlong(art, path, weight, { ...SCATTER_STROKE_DEFAULTS, ...own })
    : stretchArtworkAlong(art, path, weight)
  return drawPixels({ x: 0, y: 0, width: w, height: h }, w, h, null, false, (canvas) => {
    const paint = new (kit().Paint)()
    paint.setAntiAlias(true)
    fillPath(canvas, ink, paint)
    // The paint is released by hand, and only after `fillPath` has used it.
    paint.delete()
  })
}

export const strokeCalls = {
  endCaps: (it, ref) => {
    const layer = it.doc.layer(ref)
    return layer && strokeCapsOf(layer)
  },
  listBrushes: (it) =>
    brushesOf(it).map((b) => ({ guid: b.key, name: b.get('name'), type: b.get('brushType') ?? null })),
  installBrush: (it, { name, type, artwork, settings }) => {
    const art = parseArtwork(artwork)
    // Unusable artwork gives null even if a brush with this name and type is already installed.
    if (!art?.verbs.length || !it.doc.internalPage) return null
    const kind = type === 'SCATTER' ? 'SCATTER' : 'STRETCH'
    const installed = findInstalledBrush(it, name, kind)
    if (installed) return installed.key
    const add = (write: Write) => addBrush(it, write, name, kind, art, settings as Args)?.key ?? null
    // The same `add` function runs either way. Only the kind of write depends on whether the
    // engine is busy.
    return it.busy ? it.write('Brush', add) : it.writeSystem(add)
  },
  brushPreview: renderBrushPreview,
} satisfies Hooks['calls']

export function installStrokes(hooks: Hooks): void {
  Object.assign(hooks.commands, commands)
  Object.assign(hooks.calls, strokeCalls)
}
