/*
 * Describes the tools with which agents work on social media posts. The reading tools come first
 * in the work: `get_board`, `list_formats` and `list_templates` tell an agent what exists, and the
 * format ids and template keys are then arguments of the tools that make, fill, change or lay out
 * posts. Platforms, statuses and roles come from the social modules when this module loads, so a
 * new text role also becomes a property of `fill_slots`. `export_posts` has `write: false` because
 * the document stays as it is, but it isn't marked `onlyReads` because it creates files.
 */
import { PLATFORMS } from '../../social/format-catalogue.ts'
import { POST_STATUSES } from '../../social/post-data.ts'
import { SLOT_ROLES, TEXT_ROLES } from '../../social/slots.ts'
import {
  booleanSchema,
  enumSchema,
  imageArg,
  numberSchema,
  stringListSchema,
  stringSchema,
  writeId,
  writeIds,
} from '../schema/index.ts'
import type { AgentTool } from './tool.ts'

/**
 * Spread into the tools that work on one or several posts: `apply_template`, `set_post` and
 * `resize_post`. Neither key is listed as required there, since a call may give either.
 * `check_posts` declares its own `nodeIds`, because it has a default, and spreads
 * `stringListSchema` to do so. That works because the one imported here is an object; the export
 * of the same name in `tool.ts` is a function, and spreading it would add nothing.
 */
const POSTS = { nodeIds: writeIds, nodeId: writeId }
/**
 * A plain string and not an enumeration, because brands can have formats of their own; the
 * description sends the agent to the tool that lists them. `new_post` and `resize_post` require
 * it. In `set_post` it is optional, since giving it there turns a frame into a post.
 */
const FORMAT = stringSchema('A format of list_formats')
/**
 * Both keys are optional here because the tools that spread this differ: `new_post` without a
 * `templateKey` makes a blank post, while `apply_template` adds the key to its own `required`.
 * `variant` chooses among the formats of that template, so it means something only together with
 * the key.
 */
const TEMPLATE = {
  templateKey: stringSchema('Of list_templates'),
  variant: stringSchema("One of the template's formats"),
}
/**
 * For tools that just take a brand into account: `list_formats`, `new_post` and `apply_template`.
 * `set_post` and `set_campaign` record the brand, so they declare a `brandId` of their own whose
 * description also says how to choose none. Adding that description here would offer the choice to
 * tools that don't record it.
 */
const BRAND = { brandId: stringSchema() }

/** Tools for boards of social media posts. */
export const SOCIAL_TOOLS: readonly AgentTool[] = [
  {
    name: 'get_board',
    title: 'Get board',
    description:
      "The posts of a page by campaign: format, texts, status, problems. Also the board's brand. Read it before you work on posts.",
    inputSchema: { type: 'object', properties: { pageId: stringSchema('Default: your page') } },
    write: false,
    onlyReads: true,
  },
  {
    name: 'list_formats',
    title: 'List formats',
    description:
      "The platforms' formats for posts, with size, safe area and limits; a brand's own with brandId.",
    inputSchema: { type: 'object', properties: { platform: enumSchema(PLATFORMS), ...BRAND } },
    write: false,
    onlyReads: true,
  },
  {
    name: 'list_templates',
    title: 'List templates',
    description: 'Templates of this file and its libraries, with the slots that fill_slots fills.',
    inputSchema: {
      type: 'object',
      properties: { platform: enumSchema(PLATFORMS), formatId: stringSchema(), animated: booleanSchema() },
    },
    write: false,
    onlyReads: true,
  },
  {
    name: 'new_post',
    title: 'New post',
    description: "Makes a post in a format, blank or from a template, in the board's next free place.",
    inputSchema: {
      type: 'object',
      properties: {
        formatId: FORMAT,
        campaign: stringSchema('Makes a campaign of this name'),
        campaignId: stringSchema('Or one that exists'),
        ...BRAND,
        ...TEMPLATE,
        productId: stringSchema("Its photo fills the template's picture"),
        behind: stringSchema('A slide: the post is the next one of its carousel'),
        name: stringSchema(),
        x: numberSchema(),
        y: numberSchema(),
      },
      required: ['formatId'],
    },
    write: true,
    group: 'social',
  },
  {
    name: 'apply_template',
    title: 'Apply template',
    description: 'Gives posts the design of a template. Their texts stay.',
    inputSchema: {
      type: 'object',
      properties: { ...POSTS, ...TEMPLATE, ...BRAND, productId: stringSchema() },
      required: ['templateKey'],
    },
    write: true,
    group: 'social',
  },
  {
    name: 'fill_slots',
    title: 'Fill slots',
    description: "Writes a post's texts and sets its picture where its template takes them.",
    inputSchema: {
      type: 'object',
      properties: {
        nodeId: stringSchema('The post'),
        values: {
          type: 'object',
          properties: Object.fromEntries(TEXT_ROLES.map((role) => [role, stringSchema()])),
        },
        picture: { type: 'object', properties: imageArg.properties },
      },
      required: ['nodeId'],
    },
    write: true,
    file: { type: 'image', in: 'picture' },
    group: 'social',
  },
  {
    name: 'set_post',
    title: 'Edit post',
    description:
      'Caption, hashtags, alt text, status and what else a post records. With formatId a top-level frame becomes a post. Answers how long the caption is and may be.',
    inputSchema: {
      type: 'object',
      properties: {
        ...POSTS,
        formatId: FORMAT,
        brandId: stringSchema('"": none'),
        productIds: stringListSchema,
        campaignId: stringSchema('"": none'),
        caption: stringSchema(),
        hashtags: { ...stringListSchema, description: 'Without #' },
        altText: stringSchema(),
        status: enumSchema(POST_STATUSES),
      },
    },
    write: true,
    group: 'social',
  },
  {
    name: 'resize_post',
    title: 'Resize post',
    description: 'Lays posts out for another format, or copies of them.',
    inputSchema: {
      type: 'object',
      properties: {
        ...POSTS,
        formatId: FORMAT,
        duplicate: booleanSchema('Keep the post and lay out a copy'),
      },
      required: ['formatId'],
    },
    write: true,
    group: 'social',
  },
  {
    name: 'set_campaign',
    title: 'Edit campaign',
    description: 'Makes a campaign, changes one (campaignId), or removes it and keeps its posts.',
    inputSchema: {
      type: 'object',
      properties: {
        campaignId: stringSchema(),
        name: stringSchema(),
        brandId: stringSchema('"": none'),
        remove: booleanSchema(),
      },
    },
    write: true,
    destroys: true,
    group: 'social',
  },
  {
    name: 'check_posts',
    title: 'Check posts',
    description: 'Looks for what is wrong with posts: caption, safe area, logo, contrast, video.',
    inputSchema: {
      type: 'object',
      properties: { nodeIds: { ...stringListSchema, description: 'Default: all of your page' } },
    },
    write: true,
    group: 'social',
  },
  {
    name: 'save_as_template',
    title: 'Save as template',
    description: 'Makes a template of a finished post.',
    inputSchema: {
      type: 'object',
      properties: {
        nodeId: stringSchema('The post'),
        name: stringSchema(),
        slots: {
          type: 'array',
          items: {
            type: 'object',
            properties: {
              nodeId: stringSchema(),
              role: enumSchema(SLOT_ROLES),
              locked: booleanSchema(),
              maxChars: numberSchema(),
            },
            required: ['nodeId', 'role'],
          },
          description: 'Layers that posts fill. Default: found by how the post is made',
        },
      },
      required: ['nodeId', 'name'],
    },
    write: true,
    group: 'social',
  },
  {
    name: 'export_posts',
    title: 'Export posts',
    description: 'Saves posts for the user as the files that their platforms take.',
    inputSchema: {
      type: 'object',
      properties: {
        campaignId: stringSchema('All of a campaign'),
        nodeIds: stringListSchema,
        nodeId: stringSchema(),
        preset: stringSchema('Default: auto, which fits each format'),
        zip: booleanSchema('Default: when there are several files'),
      },
    },
    write: false,
    takesLong: true,
    group: 'social',
  },
]
