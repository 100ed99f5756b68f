/*
 * Describes the tools for variables, their collections and modes, and for styles. The four tools
 * that create styles are built from `STYLE_PROPERTIES`, so the layer properties that they accept
 * can't differ from that table; the other tools are written out and share the schema fragments
 * below. The tool list is built while the module loads, so the fragments and helpers have to be
 * defined above it. All tools here change the document and belong to the group `styles`.
 */
import { enumSchema, ids, selectPropertySchemas, stringSchema, writeId, writeIds } from '../schema/index.ts'
import type { AgentTool } from './tool.ts'

/**
 * The number of names matters: with more than one, `stylePropertySchemas` writes out the full
 * schemas, so `create_text_style` shows all seven. The other styles have a single property and get
 * the short reference instead.
 */
const TEXT = [
  'fontFamily',
  'fontStyle',
  'fontSize',
  'lineHeight',
  'letterSpacing',
  'textCase',
  'textDecoration',
]

/** For each tool that creates a style, the style's type and the layer properties that it contains. */
export const STYLE_PROPERTIES = {
  create_paint_style: { kind: 'FILL', properties: ['fills'] },
  create_text_style: { kind: 'TEXT', properties: TEXT },
  create_effect_style: { kind: 'EFFECT', properties: ['effects'] },
  create_grid_style: { kind: 'GRID', properties: ['layoutGrids'] },
} satisfies Record<string, { kind: string; properties: readonly string[] }>

/**
 * Required by each tool that spreads it. `set_variable_value` declares its own optional
 * `collectionId`, which it needs only for a collection that extends another.
 */
const COLLECTION = { collectionId: stringSchema() }
/**
 * For tools that need an existing variable. The binding tools declare their own `variableId`,
 * because there null is allowed and detaches.
 */
const VARIABLE = { variableId: stringSchema() }
/**
 * Has no `type`, because what fits depends on the variable: 8 for a FLOAT, true for a BOOLEAN, or
 * an object with an alias for any of them.
 */
const VALUE = {
  description: 'A colour "#RRGGBB", number, text or boolean as the type is, or {alias: variableId}',
}
/**
 * The keys are the collection's own mode names, such as {"Light": 4, "Dark": 8}, so the schema
 * can't list them as properties.
 */
const VALUES = { type: 'object', description: '{mode name: value}' }
/**
 * Optional details that are the same when a variable is created and when it is edited. In
 * `scopes`, the description has to follow `...ids` so that it wins over one that `ids` may
 * contain.
 */
const MORE = {
  description: stringSchema(),
  scopes: { ...ids, description: 'e.g. ALL_SCOPES, TEXT_FILL_COLOR, GAP' },
  hiddenFromPublishing: { type: 'boolean' },
  codeSyntax: { type: 'object', description: '{WEB | ANDROID | iOS: text}' },
}

/**
 * All that `bind_variable` and `apply_variable` have in common, so that the two names can't drift
 * apart in what they accept. The `as const` is needed: without it, 'object' and 'styles' would
 * widen to string and the spread entries would no longer fit `AgentTool`.
 */
const binding = {
  inputSchema: {
    type: 'object' as const,
    properties: {
      nodeIds: writeIds,
      nodeId: writeId,
      field: stringSchema(
        'e.g. fills[0], strokes[0], effects[0].radius, width, cornerRadius, itemSpacing, characters',
      ),
      variableId: { type: ['string', 'null'], description: 'null detaches' },
    },
    required: ['field'],
  },
  write: true,
  group: 'styles' as const,
}

/**
 * Returns the schemas of a style's properties. A long schema is replaced with a reference to `create_nodes`, where
 * agents have already read it.
 */
const stylePropertySchemas = (properties: readonly string[]) =>
  Object.fromEntries(
    Object.entries(selectPropertySchemas(properties)).map(([name, schema]) => [
      name,
      properties.length > 1 ? schema : { description: 'As in create_nodes' },
    ]),
  )

/**
 * `what` is put into the title and the description, where its first letter chooses the article:
 * "effect" gives "an effect style", "colour" gives "a colour style". The test knows only
 * lower-case vowels. Nothing is required, because the look may come from `fromNodeId` or from the
 * properties. These are spread last, so a style property called `name` or `description` would
 * replace the argument of that name.
 */
const createStyleTool = (name: keyof typeof STYLE_PROPERTIES, what: string): AgentTool => ({
  name,
  title: `Create ${what} style`,
  description: `Makes ${/^[aeiou]/.test(what) ? 'an' : 'a'} ${what} style from a layer's look (fromNodeId) or from properties.`,
  inputSchema: {
    type: 'object',
    properties: {
      name: stringSchema(),
      fromNodeId: stringSchema(),
      description: stringSchema(),
      applyTo: { ...ids, description: 'Layers that get it at once' },
      ...stylePropertySchemas(STYLE_PROPERTIES[name].properties),
    },
  },
  write: true,
  group: 'styles',
})

/**
 * `edit_variable_collection` and `edit_variable` are marked `destroys` because one of the things
 * they do is delete, even though the same tools also rename.
 */
export const STYLE_TOOLS: readonly AgentTool[] = [
  {
    name: 'bind_variable',
    title: 'Bind variable',
    description: 'Lets a field of layers follow a variable. get_variable_defs with all: true lists them.',
    ...binding,
  },
  { name: 'apply_variable', title: 'Apply variable', description: 'The same as bind_variable.', ...binding },
  {
    name: 'create_variable_collection',
    title: 'Create variable collection',
    description: 'A collection of variables, each with a value per mode.',
    inputSchema: {
      type: 'object',
      properties: { name: stringSchema(), modes: { ...ids, description: 'e.g. ["Light", "Dark"]' } },
    },
    write: true,
    group: 'styles',
  },
  {
    name: 'edit_variable_collection',
    title: 'Edit variable collection',
    description: 'Changes a collection or its modes.',
    inputSchema: {
      type: 'object',
      properties: {
        ...COLLECTION,
        action: enumSchema([
          ...['rename', 'delete', 'add_mode', 'rename_mode', 'delete_mode', 'duplicate_mode'],
          ...['set_default_mode', 'extend', 'duplicate'],
        ]),
        name: stringSchema(),
        mode: stringSchema('Name or id'),
      },
      required: ['collectionId', 'action'],
    },
    write: true,
    destroys: true,
    group: 'styles',
  },
  {
    name: 'create_variable',
    title: 'Create variable',
    description: 'Makes a variable. Give values for modes, or value for all of them.',
    inputSchema: {
      type: 'object',
      properties: {
        ...COLLECTION,
        type: enumSchema(['COLOR', 'FLOAT', 'STRING', 'BOOLEAN']),
        name: stringSchema('A slash makes groups: "text/primary"'),
        values: VALUES,
        value: VALUE,
        ...MORE,
      },
      required: ['collectionId', 'type'],
    },
    write: true,
    group: 'styles',
  },
  {
    name: 'set_variable_value',
    title: 'Set variable value',
    description: 'Sets what a variable is in modes.',
    inputSchema: {
      type: 'object',
      properties: {
        ...VARIABLE,
        values: VALUES,
        mode: stringSchema(),
        value: VALUE,
        collectionId: stringSchema('Only for a collection that extends its own'),
      },
      required: ['variableId'],
    },
    write: true,
    group: 'styles',
  },
  {
    name: 'edit_variable',
    title: 'Edit variable',
    description: 'Renames, describes or deletes a variable.',
    inputSchema: {
      type: 'object',
      properties: { ...VARIABLE, name: stringSchema(), ...MORE, delete: { type: 'boolean' } },
      required: ['variableId'],
    },
    write: true,
    destroys: true,
    group: 'styles',
  },
  {
    name: 'set_variable_mode',
    title: 'Set variable mode',
    description: 'Shows layers or whole pages in a mode, e.g. Dark.',
    inputSchema: {
      type: 'object',
      properties: {
        ...COLLECTION,
        mode: { type: ['string', 'null'], description: 'Name or id; "auto" follows what is around' },
        nodeIds: writeIds,
        nodeId: writeId,
      },
      required: ['collectionId', 'mode'],
    },
    write: true,
    group: 'styles',
  },
  createStyleTool('create_paint_style', 'colour'),
  createStyleTool('create_text_style', 'text'),
  createStyleTool('create_effect_style', 'effect'),
  createStyleTool('create_grid_style', 'layout guide'),
  {
    name: 'apply_style',
    title: 'Apply style',
    description: 'Gives layers a style, or takes it away.',
    inputSchema: {
      type: 'object',
      properties: {
        nodeIds: writeIds,
        slot: enumSchema(['fill', 'stroke', 'text', 'effect', 'grid']),
        styleId: { type: ['string', 'null'], description: 'null detaches' },
      },
      required: ['nodeIds', 'slot'],
    },
    write: true,
    group: 'styles',
  },
]
