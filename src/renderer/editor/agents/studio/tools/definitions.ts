/*
 * Describes the manager's tools as data: name, texts for the model and a JSON schema of the input.
 * The small helpers build the schemas, the manager's own tools use them, and the exported list
 * appends the library tools. Those are copied field by field, so anything else they carry, such as
 * takesLong, doesn't come along. The problem kinds come from the table in report.ts, so a kind
 * added there is offered to the model without a change here.
 */
import {
  booleanSchema,
  enumSchema,
  numberSchema,
  stringListSchema,
  stringSchema,
} from '../../../../../shared/agents/schema/index.ts'
import { LIBRARY_TOOLS } from '../../../../../shared/agents/tools/library.ts'
import type { ToolDescription } from '../../../../../shared/agents/turns.ts'
import { MAX_POSTS, MAX_VARIATIONS } from '../posts/post-request.ts'
import { PROBLEM_KINDS } from '../review/report.ts'

/**
 * The names after the properties are the required ones. Without any, the required key is left out
 * altogether instead of being an empty list.
 */
const objectSchema = (properties: Record<string, object>, ...required: string[]) => ({
  type: 'object',
  properties,
  ...(required.length > 0 && { required }),
})
const listSchema = (items: object) => ({ type: 'array', items })

/**
 * All four numbers are required, because the parser discards a box if one is missing or not
 * finite, or if the width or height isn't above zero.
 */
const boxSchema = objectSchema(
  { x: numberSchema(), y: numberSchema(), width: numberSchema(), height: numberSchema() },
  'x',
  'y',
  'width',
  'height',
)
/**
 * The id and the box may be missing: the parser makes up an id and keeps a problem without a box.
 * Soft text needs its box to be blurred, though; without one, the problem goes back to the
 * manager.
 */
const problemSchema = objectSchema(
  { id: stringSchema(), kind: enumSchema(PROBLEM_KINDS), detail: stringSchema(), box: boxSchema },
  'kind',
  'detail',
)
/**
 * A missing name is filled in from the canvas later, and missing problems count as none. An item
 * without a nodeId is useless, since its pins would have no frame.
 */
const reviewedFrameSchema = objectSchema(
  { nodeId: stringSchema(), name: stringSchema(), ok: booleanSchema(), problems: listSchema(problemSchema) },
  'nodeId',
  'ok',
)

/**
 * The model picks and fills in tools by these texts, and schemas alone don't guard the handlers,
 * which check their arguments again. Some rules live only there: ask_choice requires nothing here
 * because imageRoute works alone, and show_form demands a brandId just for products. Tool names
 * also occur in answers and hints, such as the next steps after a review, so renaming one means
 * changing those too. The 12 frames and three next steps are written out by hand and must follow
 * MAX_FRAMES and MAX_SUGGESTIONS. The tools that wait for the owner or for tasks carry takesLong.
 */
const OWN_TOOLS: readonly ToolDescription[] = [
  {
    name: 'delegate_task',
    title: 'Hand out a task',
    description:
      "Has another agent do a task in this file, and answers at once with its id. The worker doesn't see this chat: the prompt holds all that it needs. wait_tasks tells what came of it.",
    inputSchema: objectSchema(
      {
        title: stringSchema('A few words for the owner'),
        prompt: stringSchema(),
        member: stringSchema("A team member's id"),
        agent: stringSchema("An agent's id, in place of the usual one"),
        model: stringSchema(),
        dependsOn: { ...stringListSchema, description: 'Tasks that must be done before' },
      },
      ...['title', 'prompt'],
    ),
  },
  {
    name: 'wait_tasks',
    title: 'Wait for tasks',
    description: 'Waits until the tasks have ended, and answers how each did and which layers it made.',
    inputSchema: objectSchema(
      { taskIds: stringListSchema, timeoutSec: numberSchema('600 unless given, at most 1700') },
      'taskIds',
    ),
    takesLong: true,
  },
  {
    name: 'stop_task',
    title: 'Stop a task',
    description: 'Stops a task that waits or runs. What it has done stays.',
    inputSchema: objectSchema({ taskId: stringSchema() }, 'taskId'),
  },
  {
    name: 'ask_choice',
    title: 'Ask the owner',
    description:
      "Asks the owner with a card and waits for the answer, which may be in his own words. imageRoute: asks which image model makes the pictures. suggestions: shows up to three next steps and doesn't wait.",
    inputSchema: objectSchema({
      question: stringSchema(),
      options: listSchema(
        objectSchema({ id: stringSchema(), label: stringSchema(), detail: stringSchema() }, 'id', 'label'),
      ),
      remember: booleanSchema('Offers to keep the answer for this chat'),
      suggestions: booleanSchema(),
      imageRoute: booleanSchema(),
    }),
    takesLong: true,
  },
  {
    name: 'show_form',
    title: 'Show a form',
    description: 'Has the owner fill in a brand or a product of the library, and answers its id.',
    inputSchema: objectSchema(
      {
        form: enumSchema(['brand', 'product']),
        brandId: stringSchema(),
        productId: stringSchema(),
        prefill: { type: 'object', description: 'What is known already, such as {name}' },
      },
      'form',
    ),
    takesLong: true,
  },
  {
    name: 'make_posts',
    title: 'Make posts',
    description: `Makes the posts of a request and starts their layouts and pictures; answers at once with the tasks. A format named twice gets its next variation there: "two posts and a story" is formats ["post", "post", "story"] with variations 1. At most ${MAX_POSTS} posts a call: each picture is paid for.`,
    inputSchema: objectSchema({
      brand: stringSchema('Id or name'),
      products: { ...stringListSchema, description: 'Ids or names' },
      formats: { ...stringListSchema, description: "Ids or names; the catalogue's from list_formats" },
      scene: stringSchema('What the pictures show around the product'),
      variations: numberSchema(`Pictures of each format: 2 unless given, at most ${MAX_VARIATIONS}`),
      request: stringSchema("The owner's words"),
      briefId: stringSchema('Runs a brief of this chat again; whatever else is given replaces its own'),
      campaign: stringSchema('On a board of posts: a name'),
      template: stringSchema('On a board of posts: a key from list_templates'),
      captions: booleanSchema('false: nobody writes captions'),
      animate: objectSchema({ seconds: numberSchema(), style: stringSchema('An animation style') }),
    }),
    takesLong: true,
  },
  {
    name: 'review',
    title: 'Look at frames',
    description:
      'Shows up to 12 frames, with the brief, the brand and the label texts that they are measured by.',
    inputSchema: objectSchema({ nodeIds: stringListSchema, briefId: stringSchema() }, 'nodeIds'),
  },
  {
    name: 'report_review',
    title: 'Report a review',
    description:
      "Pins problems on the frames, has the owner pick what is fixed, and starts those fixes. Boxes are in the frame's own coordinates.",
    inputSchema: objectSchema(
      { report: objectSchema({ briefId: stringSchema(), items: listSchema(reviewedFrameSchema) }, 'items') },
      'report',
    ),
    takesLong: true,
  },
  {
    name: 'make_brand_library',
    title: 'Make the brand library',
    description:
      "Opens the Brands file, which lends the library's brands to designs as variables, styles and logos; makes it if there is none. When this file is it, brings it up to date.",
    inputSchema: objectSchema({}),
    takesLong: true,
  },
]

/** Descriptions of the tools that only the manager may use. They are sent with each of its requests. */
export const MANAGER_TOOLS: readonly ToolDescription[] = [
  ...OWN_TOOLS,
  ...LIBRARY_TOOLS.map(({ name, title, description, inputSchema }) => ({
    name,
    title,
    description,
    inputSchema,
  })),
]
