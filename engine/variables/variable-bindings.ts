/*
 * Binds variables to fields, component properties, paints, gradient stops, effects and grids of
 * layers, removes such bindings, and chooses variable modes. A binding command parses its target
 * path, looks up the variable and refuses a wrong type before anything is written, then hands the
 * layers one by one to a dispatcher that picks the writer for the kind of target. The writers
 * decide by what a layer shows and store a plain value next to the binding, so that both have to
 * be kept in step. Mode choices skip the dispatcher and go straight into a map on the layer or
 * page.
 */
import { type ArgumentValues, layerRefs, optional, text } from '../../src/shared/calls/arguments.ts'
import { deepEqual, keepImplicitPaddings } from '../../src/shared/document/index.ts'
import { isText } from '../../src/shared/document/layer-kinds.ts'
import type { ColorStopVar, NodeChange, Paint } from '../../src/shared/schema/index.ts'
import { STYLE_SLOT } from '../../src/shared/styles/styles.ts'
import { valueToText as asText, isTruthy } from '../../src/shared/variables/expressions.ts'
import {
  changesToDisableAutoGap,
  FIELDS_BY_PROPERTY,
  fieldsForBoundValue,
} from '../../src/shared/variables/fields.ts'
import {
  updatedModeChoices,
  updatedVariableBindings,
  variableIdOfBinding,
} from '../../src/shared/variables/records.ts'
import { createAliasData } from '../../src/shared/variables/values.ts'
import { defineCommand } from '../commands/command.ts'
import { indexesInWriteOrder } from '../commands/write-order.ts'
import {
  canBindVariableType,
  findInstanceProperty,
  toStoredPropertyValue,
} from '../components/property-values.ts'
import { variableModesOf, visibleRecordOf } from '../components/visible-values.ts'
import { setPropertyValue, storedFieldsOf, writeFieldsDirectly } from '../components/write-overrides.ts'
import { toValidFields } from '../doc/record-values.ts'
import { OK } from '../engine.ts'
import { type Command, hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { withUpdatedFontBindings } from '../text/followed-fonts.ts'
import { applyFieldsToAllRuns, fillsOfStyledRange } from '../text/style-range.ts'
import { assetRegistryOf, type Variable } from './asset-registry.ts'
import { type BindingTarget, parseBindingTarget } from './binding-targets.ts'
import { geometryFieldsForValue } from './position-fields.ts'

type Fields = Partial<NodeChange>

/**
 * Base for a paint that has to be made up: one appended at the end of a list, or the solid paint
 * that replaces a gradient or image when a variable is bound to its colour.
 */
const WHITE: Paint = { type: 'SOLID', color: { r: 1, g: 1, b: 1, a: 1 }, opacity: 1, visible: true }

/**
 * Binds a variable to a field, paint, effect or property of a layer, or removes the binding if the variable is null.
 * Also stores the variable's current value, so that the layer looks the same if the variable becomes unavailable.
 * Returns false if the layer doesn't have the target.
 */
function setVariableBinding(
  engine: EngineInstance,
  layer: Layer,
  target: BindingTarget,
  variable: Variable | null,
): boolean {
  const write = engine.steps.write!
  switch (target.kind) {
    case 'field':
      return setFieldBinding(engine, layer, target.field, variable)
    case 'property': {
      // The type check needs the layer's own definition of the property, so it happens here for
      // each layer and not once for the whole command.
      const property = findInstanceProperty(layer, target.name)
      if (!property) return false
      if (variable && !canBindVariableType(property.def, variable.type))
        engine.refuse({ code: 'wrong-type', name: variable.name })
      const value = variable && variableModesOf(layer).value(variable.id)
      // When a binding is removed, no varValue is passed at all, and the value that the property
      // has now is stored as a plain one.
      const varValue = variable ? { varValue: createAliasData(variable.type, variable.id) } : {}
      setPropertyValue(write, layer, property.id, {
        ...toStoredPropertyValue(property.def, variable ? value : property.value),
        ...varValue,
      })
      return true
    }
    case 'paint':
    case 'stop':
      return setPaintBinding(engine, layer, target, variable)
    case 'item': {
      // The list is copied and the item replaced below, so the record that the layer shows isn't
      // changed in place.
      const list = [...((visibleRecordOf(layer)[target.list] ?? []) as Record<string, unknown>[])]
      const item = list[target.index]
      if (!item) return false
      const value = variable && variableModesOf(layer).value(variable.id)
      const bound = variable ? createAliasData(variable.type, variable.id) : undefined
      const member = target.member
      // The value is null both when a binding is removed and when the variable yields no value;
      // the item then keeps its current member. The coordinates sit inside the offset: 4 for x
      // with an offset of { x: 1, y: 2 } gives { x: 4, y: 2 }, and a missing offset starts from
      // zero.
      const plain =
        value === null
          ? {}
          : member === 'x' || member === 'y'
            ? { offset: { x: 0, y: 0, ...(item.offset as object), [member]: value } }
            : { [member]: value }
      // The binding comes last so that undefined replaces an earlier one when the variable is
      // removed.
      list[target.index] = { ...item, ...plain, [`${member}Var`]: bound }
      // Once the list is edited, it no longer stands for the shared style, so a style reference
      // that the layer shows is replaced with an empty one in the same write.
      const reference = STYLE_SLOT[target.list === 'effects' ? 'effect' : 'grid'].field
      writeUnlessInherited(engine, layer, {
        [target.list]: list,
        ...(visibleRecordOf(layer)[reference] && { [reference]: {} }),
      })
      return true
    }
  }
}

/**
 * Writes fields to a layer. In an instance, writes nothing if the layer already shows these values, because they would
 * count as overrides.
 */
function writeUnlessInherited(engine: EngineInstance, layer: Layer, fields: Fields) {
  const shown = visibleRecordOf(layer) as Record<string, unknown>
  const given = toValidFields(fields as Record<string, unknown>)
  // One differing field is enough to write all of the given fields. Outside instances the
  // comparison is skipped and the write goes ahead.
  if (!layer.containingInstance || Object.keys(given).some((field) => !deepEqual(shown[field], given[field])))
    writeFieldsDirectly(engine.steps.write!, layer, fields)
}

/**
 * Matches by prefix, so FONT_ covers both FONT_FAMILY and FONT_STYLE. A match limits the field to
 * text layers and also makes its value apply to all runs of the text.
 */
const OF_TEXT = /^(TEXT_DATA|FONT_|LINE_HEIGHT|LETTER_SPACING|PARAGRAPH_)/

function canBindField(layer: Layer, field: string): boolean {
  if (OF_TEXT.test(field)) return isText(layer.get('type'))
  // The main component determines the position and size of layers in its instances
  return !(layer.containingInstance && FIELDS_BY_PROPERTY[field as 'WIDTH']?.includes('transform'))
}

/** Returns the variable or expression bound to a field, but not a component property. */
const bindingOf = (rec: Readonly<NodeChange>, field: string) =>
  rec.parameterConsumptionMap?.entries?.find(
    ({ variableField, variableData }) => variableField === field && !variableData?.value?.propRefValue,
  )?.variableData

/**
 * Returns false only if the layer can't take this field. If there is nothing to change, it returns
 * true without writing, so the command doesn't count that as a failure.
 */
function setFieldBinding(
  engine: EngineInstance,
  layer: Layer,
  field: string,
  variable: Variable | null,
): boolean {
  if (!canBindField(layer, field)) return false
  const shown = visibleRecordOf(layer)
  const binding = bindingOf(shown, field)
  if (!variable && !binding) return true
  // Binding the same variable again in an instance would only add an override. Outside instances
  // the code goes on, which refreshes the stored plain value.
  if (variable && layer.containingInstance && variableIdOfBinding(binding) === variable.id) return true
  // Starts from the fields that the layer stores, whereas the checks above look at those it shows.
  const map = updatedVariableBindings(
    storedFieldsOf(layer),
    field,
    variable && { id: variable.id, type: variable.type },
  )
  let plain: Fields = {}
  if (variable) {
    const value = variableModesOf(layer).value(variable.id)
    // A variable without a value still gets bound; the plain fields then aren't derived from it.
    if (value !== null) {
      if (field === 'VISIBLE') plain = { visible: isTruthy(value) }
      else if (field === 'TEXT_DATA') plain = { textData: { characters: asText(value) } }
      else
        plain = fieldsForBoundValue(field, value, shown) ?? geometryFieldsForValue(field, value, shown) ?? {}
    }
    // One record and one field go in, so at most one change comes out. If there is none,
    // Object.assign ignores the undefined fields. The paddings are handled afterwards, when these
    // changes are already part of the plain fields.
    const [unpacked] = changesToDisableAutoGap([shown], [field])
    Object.assign(plain, unpacked?.fields)
    plain = keepImplicitPaddings(shown, plain)
    // Runs can carry their own styles, so the new value has to reach each of them as well as the
    // layer. Bound text content has already set textData and skips this.
    if (OF_TEXT.test(field) && !plain.textData) {
      const textData = applyFieldsToAllRuns(layer, plain, field === 'FONT_STYLE' ? 'style' : 'family')
      if (textData) plain = { ...plain, textData }
    }
    // If the layer's size adapts to its content or parent, change it to a fixed size. Otherwise the variable would have
    // no effect
    if (plain.size) {
      // Marks just the bound axis as resized: WIDTH gives { x: true, y: false }, although the size
      // itself has both dimensions.
      const axes = { x: field === 'WIDTH', y: field === 'HEIGHT' }
      Object.assign(plain, hooks.resizeFields(layer, plain.size, axes))
    }
  }
  // Keep the current value when a binding is removed. In an instance, this value also overrides the binding of the main
  // component
  else
    for (const name of FIELDS_BY_PROPERTY[field as 'WIDTH'] ?? [])
      (plain as Record<string, unknown>)[name] = shown[name]
  // Uses the new text if an earlier step produced one, because starting from the shown text would
  // lose that step's changes. Layers without text have neither and skip the font step.
  const words = plain.textData ?? shown.textData
  if (words && (field === 'FONT_FAMILY' || field === 'FONT_STYLE')) {
    // Unlike the map that is stored, this one starts from the shown bindings, so the font is
    // worked out with inherited bindings too.
    const bound = { parameterConsumptionMap: updatedVariableBindings(shown, field, variable) }
    const textData = withUpdatedFontBindings(engine.doc, words, shown, { ...shown, ...plain, ...bound })
    if (textData !== shown.textData) plain = { ...plain, textData }
  }
  // The plain values and the binding go out in one write, so neither is stored without the other.
  writeFieldsDirectly(engine.steps.write!, layer, { ...plain, parameterConsumptionMap: map })
  return true
}

/**
 * Works on a copy of the paint list, replaces one paint and writes the whole list back. Returns
 * false if the paint or stop doesn't exist, or if writing to a styled text range fails.
 */
function setPaintBinding(
  engine: EngineInstance,
  layer: Layer,
  target: Extract<BindingTarget, { kind: 'paint' | 'stop' }>,
  variable: Variable | null,
): boolean {
  const shown = visibleRecordOf(layer)
  // If there is a styled text range, its fills take the place of the layer's own here, and the
  // result has to go back the same way at the end.
  const words = target.list === 'fillPaints' ? fillsOfStyledRange(layer) : null
  const paints = [...(words ?? shown[target.list] ?? [])]
  const { index } = target
  // An index equal to the length appends a paint. With two paints, index 2 adds a white one to
  // bind to, while index 3 fails. Removing a binding needs an existing paint.
  if (index > paints.length || (!variable && !paints[index])) return false
  let paint = paints[index] ?? WHITE
  const bound = variable ? createAliasData(variable.type, variable.id) : undefined
  const value = variable && variableModesOf(layer).value(variable.id)
  if (target.kind === 'stop') {
    // The list with variables is preferred since it holds the bindings of the other stops, which
    // would be lost if the plain stops were used.
    const stops: ColorStopVar[] = paint.stopsVar ?? (paint.stops ?? []).map((stop) => ({ ...stop }))
    const stop = stops[target.stop]
    if (!stop) return false
    // Without a value from the variable, the stop keeps its plain colour.
    const color = (value as ColorStopVar['color']) ?? paint.stops?.[target.stop]?.color
    // Both lists are rebuilt from this one so that they agree on colours and positions. When the
    // last bound stop loses its variable, stopsVar becomes undefined and just the plain stops
    // remain.
    const stopsVar = stops.with(target.stop, { ...stop, color, colorVar: bound })
    paint = {
      ...paint,
      stops: stopsVar.map((each) => ({ color: each.color!, position: each.position ?? 0 })),
      stopsVar: stopsVar.some(({ colorVar }) => colorVar) ? stopsVar : undefined,
    }
  } else if (target.member === 'color') {
    // A colour needs a solid paint, so a gradient or image is given up here and only its opacity
    // is carried over.
    if (variable && paint.type !== 'SOLID') paint = { ...WHITE, opacity: paint.opacity ?? 1 }
    paint = { ...paint, ...(value && { color: value as Paint['color'] }), colorVar: bound }
    if (!variable) paint = withAlphaAsOpacity(paint)
  } else {
    // Variables give opacity as a percentage: 40 becomes 0.4, and 150 is limited to 1. A value
    // that isn't a number leaves the opacity as it was.
    const opacity = typeof value === 'number' ? Math.min(100, Math.max(0, value)) / 100 : paint.opacity
    paint = { ...paint, opacity, opacityVar: bound }
    // Move the colour's alpha into the opacity now. This wasn't possible if the colour's variable was removed while
    // another one was still bound to the opacity
    if (!variable && !paint.colorVar) paint = withAlphaAsOpacity(paint)
  }
  paints[index] = paint
  // Fills of a styled range go through the visible fields, and the outcome of that write decides
  // the result.
  if (words) return engine.steps.write!.setVisibleFields(layer, { fillPaints: paints }) === OK
  const reference = STYLE_SLOT[target.list === 'fillPaints' ? 'fill' : 'stroke'].field
  writeUnlessInherited(engine, layer, {
    [target.list]: paints,
    ...(shown[reference]?.guid && { [reference]: {} }),
  })
  return true
}

/** Removes the variables from a paint, which keeps its current colour and opacity. */
export function withoutVariables(paint: Paint): Paint {
  // Taking opacityVar out first matters, since its presence would stop the alpha from being moved.
  // A paint without variables comes back as the same object.
  const { colorVar, opacityVar, stopsVar, ...plain } = paint
  return colorVar || opacityVar || stopsVar ? withAlphaAsOpacity(plain) : paint
}

/** Moves a colour's own alpha into the paint's opacity. Only colours from variables have an alpha value. */
function withAlphaAsOpacity(paint: Paint): Paint {
  const { color, opacity = 1, opacityVar } = paint
  // While a variable drives the opacity, the alpha stays in the colour. Otherwise opacity 0.8 and
  // alpha 0.5 become opacity 0.4 and alpha 1, which looks the same.
  if (!color || color.a >= 1 || opacityVar) return paint
  return { ...paint, color: { ...color, a: 1 }, opacity: opacity * color.a }
}

const TARGET = {
  refs: layerRefs,
  target: text('a field, "fillPaints[0].color", "effects[0].radius", "componentProperties.Name"'),
}

/**
 * Binds a variable to the same field, paint or property of several layers. Removes the binding if `variableId` is null.
 */
function setBindingOnLayers(
  engine: EngineInstance,
  targetPath: string,
  refs: readonly string[],
  variableId: string | null,
) {
  const target = parseBindingTarget(targetPath)
  if (!target) engine.refuse({ code: 'no-such-field', name: targetPath })
  // Null means that the binding is to be removed, undefined that no variable has this ID. The
  // checks below rely on that difference.
  const variable = variableId === null ? null : assetRegistryOf(engine.doc).variable(variableId)
  if (variable === undefined) engine.refuse({ code: 'not-found', name: 'The variable' })
  if (variable && 'types' in target && !target.types.includes(variable.type))
    engine.refuse({ code: 'wrong-type', name: variable.name })
  const layers = engine.layers(refs)
  if (!layers.length)
    engine.refuse({ code: refs.length ? 'not-found' : 'nothing-selected', name: 'The layer' })
  // The call stands before the "or", so the remaining layers are still handled after one has
  // succeeded. The command is refused only if no layer has the target.
  let some = false
  for (const i of indexesInWriteOrder(engine, layers))
    some = setVariableBinding(engine, layers[i]!, target, variable) || some
  if (!some) engine.refuse({ code: 'no-such-field', name: layers[0]!.get('name') })
}

const SET_MODE = {
  refs: layerRefs,
  page: optional(text('its id, in place of layers')),
  collection: text('its id'),
  mode: text('its id; "" clears the choice'),
}

function setVariableMode(
  engine: EngineInstance,
  args: ArgumentValues<typeof SET_MODE>,
  refs: readonly string[],
) {
  // The list runs from the collection itself to its root and is empty for an unknown ID.
  const lineage = assetRegistryOf(engine.doc).collectionWithParents(args.collection)
  if (!lineage.length) engine.refuse({ code: 'not-found', name: 'The collection' })
  // An empty string becomes null, which clears the choice and needs no check against the
  // collection's modes.
  const mode = args.mode || null
  if (mode && !lineage[0]!.modes.some(({ id }) => id === mode))
    engine.refuse({ code: 'not-found', name: 'The mode' })
  const page = args.page === undefined ? null : engine.doc.node(args.page)
  const layers: Layer[] = page ? [page] : engine.layers(refs)
  if (!layers.length) engine.refuse({ code: 'nothing-selected' })
  // Only an extended collection has a base, the root at the end of its lineage.
  const base = lineage.length > 1 ? lineage.at(-1)!.id : undefined
  for (const layer of layers) {
    // When the last choice is cleared, the whole field is removed and no empty map is left behind.
    const map = updatedModeChoices(storedFieldsOf(layer), lineage[0]!.id, mode, base)
    writeFieldsDirectly(engine.steps.write!, layer, {
      variableModeBySetMap: map.entries.length ? map : undefined,
    })
  }
}

export const bindingCommands: Record<string, Command> = {
  BIND_VARIABLE: defineCommand(
    'Apply variable',
    { ...TARGET, variable: text('its id') },
    (it, { target, variable }, refs) => setBindingOnLayers(it, target, refs, variable),
  ),
  DETACH_VARIABLE: defineCommand('Detach variable', TARGET, (it, { target }, refs) =>
    setBindingOnLayers(it, target, refs, null),
  ),
  SET_VARIABLE_MODE: defineCommand('Apply variable mode', SET_MODE, setVariableMode),
}
