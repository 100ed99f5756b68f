/*
 * Describes the tools for libraries, developer status, plugins and application settings. Most
 * entries are plain data, but `publish_library` and `run_plugin` also have an `asks` function,
 * which turns the arguments of a call into the question that the user answers before it runs. The
 * tools that only read have no group; the others belong to `app`. `set_app_setting` has `write:
 * false` because that property is about the document, which a setting doesn't change, and it isn't
 * marked `onlyReads` either.
 */
import { joinNonEmpty, truncateText } from '../questions.ts'
import { numberSchema, stringSchema, writeId, writeIds } from '../schema/index.ts'
import type { AgentTool } from './tool.ts'

/**
 * One schema object serves as `assets`, `library`, `from` and `to`, so a change to it shows in all
 * four places.
 */
const LIBRARY = stringSchema("The library's file key")

/** Tools for libraries, plugins, settings and the handoff to developers. */
export const WORKSPACE_TOOLS: readonly AgentTool[] = [
  {
    name: 'get_libraries',
    title: 'Get libraries',
    description: "The file's libraries, what it uses of them and their updates; with assets what one offers.",
    inputSchema: { type: 'object', properties: { assets: LIBRARY } },
    write: false,
    onlyReads: true,
  },
  {
    name: 'set_library_enabled',
    title: 'Turn library on or off',
    description: 'Adds a library to the file, or takes it out.',
    inputSchema: {
      type: 'object',
      properties: { library: LIBRARY, enabled: { type: 'boolean' } },
      required: ['library'],
    },
    write: true,
    group: 'app',
  },
  {
    name: 'insert_library_component',
    title: 'Insert library component',
    description: 'Places an instance of a library component.',
    inputSchema: {
      type: 'object',
      properties: {
        library: LIBRARY,
        key: stringSchema('From get_libraries with assets'),
        parentId: stringSchema(),
        x: numberSchema(),
        y: numberSchema(),
      },
      required: ['library', 'key'],
    },
    write: true,
    group: 'app',
  },
  {
    name: 'accept_library_updates',
    title: 'Take library updates',
    description: 'Takes all updates of libraries. Only when the user asks for it.',
    inputSchema: { type: 'object', properties: {} },
    write: true,
    group: 'app',
  },
  {
    name: 'swap_library',
    title: 'Swap library',
    description: "Puts another library's assets of the same names in the place of one's.",
    inputSchema: {
      type: 'object',
      properties: { from: LIBRARY, to: LIBRARY },
      required: ['from', 'to'],
    },
    write: true,
    group: 'app',
  },
  {
    name: 'publish_library',
    title: 'Publish library',
    description: 'Publishes the components, styles and variables of this file.',
    inputSchema: { type: 'object', properties: { description: stringSchema('What is new') } },
    write: true,
    group: 'app',
    // Returns a question for every call and never null, so publishing is always confirmed. The
    // description is optional and its type is unknown at this point; it is cut to 500, and if
    // nothing is left the user reads "(no description)" instead of an empty target.
    asks: ({ description }) => ({
      action: 'publish this file as a library',
      target: truncateText(description, 500) || '(no description)',
    }),
  },
  {
    name: 'set_dev_status',
    title: 'Set status',
    description: 'Marks screens as ready for development or completed.',
    inputSchema: {
      type: 'object',
      properties: {
        nodeIds: writeIds,
        nodeId: writeId,
        status: { enum: ['READY_FOR_DEV', 'COMPLETED', null] },
        description: stringSchema(),
      },
      required: ['status'],
    },
    write: true,
    group: 'app',
  },
  {
    name: 'list_plugins',
    title: 'List plugins',
    description: "The user's plugins and their commands.",
    inputSchema: { type: 'object', properties: {} },
    write: false,
    onlyReads: true,
  },
  {
    name: 'run_plugin',
    title: 'Run plugin',
    description: 'Starts a plugin as its menu does.',
    inputSchema: {
      type: 'object',
      properties: { id: stringSchema('Id or name'), command: stringSchema(), parameters: { type: 'object' } },
      required: ['id'],
    },
    write: true,
    destroys: true,
    group: 'app',
    // Also asks for every call. The visible target joins the id and the optional command, each cut
    // to 120, so that a long value can't fill the question. `about` receives both as the agent
    // gave them, uncut, so code that compares or looks up the plugin should use it and not
    // `target`.
    asks: ({ id, command }) => ({
      action: 'run a plugin',
      target: joinNonEmpty([truncateText(id, 120), truncateText(command, 120)], ' › '),
      about: { plugin: id, command },
    }),
  },
  {
    name: 'get_app_settings',
    title: 'Get settings',
    description: 'Language, theme, mode, preferences and what the canvas shows.',
    inputSchema: { type: 'object', properties: {} },
    write: false,
    onlyReads: true,
  },
  {
    name: 'set_app_setting',
    title: 'Change setting',
    description: 'Changes one of them.',
    inputSchema: {
      type: 'object',
      properties: { key: stringSchema('As get_app_settings names it'), value: {} },
      required: ['key', 'value'],
    },
    write: false,
    group: 'app',
  },
]
