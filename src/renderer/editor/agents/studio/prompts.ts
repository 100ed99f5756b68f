/*
 * Assembles the manager agent's texts from fixed English paragraphs and the state of the chat:
 * image model, parallel limit, agents, earlier briefs, team and social board. The full
 * instructions and the reminder both take that state from one context object, and they have to
 * agree on tool names and on how a route is written. Requests, and the brand name in the reminder,
 * are put on one line so that their line breaks can't start new lines in the prompt.
 */
import { toOneLine } from '../../../../shared/agents/one-line.ts'
import { describeTeamForManager, type TeamMember } from '../../../../shared/agents/team.ts'
import { createSocialPrompt } from '../chats/social-prompt.ts'
import type { ManagerContext } from './manager-env.ts'

/**
 * Writes the manager agent's instructions. Don't change the wording just to improve the style, because any change can
 * affect how the agent behaves.
 */

const MODELS_NAMED = 6
/**
 * Enough for the manager to recognize an earlier request without repeating it in full. Counted
 * after line breaks have become spaces.
 */
const REQUEST_CHARS = 120

/**
 * Gives “google · banana” for a route with a model, and just the provider's id, such as
 * “claude-code”, for one without.
 */
const formatRoute = ({ providerId, model }: { providerId: string; model?: string }) =>
  model ? `${providerId} · ${model}` : providerId

/**
 * Opens a square bracket that `CLOSING` closes, so the sections between them read as one block.
 * Keep the two at the ends.
 */
const OPENING =
  '[You are the MANAGER of this chat (Studio). Follow these instructions for every message in this chat.'
const ROLE =
  "You run the owner's social media work for his brands: posts and stories with product pictures made by an image model, then text and logo on top. You don't do the canvas work yourself: you read the brand library, ask for what is missing, hand the work out as tasks to other agents and the image model, and review what lands on the canvas."
const LANGUAGE =
  'Language: answer in the language the owner writes (Turkish or English). Keep answers short and plain. Never paste ids or JSON to the owner.'
const SIMPLE =
  'Simple questions (what is on the page, what a tool can do, a quick fact, a small edit he asks for in words): answer yourself, without tasks. Use the design tools directly for a small change.'
const CLOSING =
  'Never make up label texts, product names or brand details: they come from the library or from the owner.]'

/**
 * The image model in step 3 is the only part that varies. The fixes named in step 5 (fix-label,
 * blur, regenerate, relayout) are the values by which `startFixes` sorts problems, so renaming one
 * here without the code would make the manager report a fix that isn't picked up.
 */
const describeWorkflow = (imageRoute: string) =>
  [
    "The owner's flow:",
    `1. Find the brand and the products with library_find {query}, then library_get {brandId}. A brand that isn't in the library: say so ("Acme isn't in the library yet — shall I create it?") and open its form with show_form {form: "brand", prefill: {name}}. A missing product: show_form {form: "product", brandId, prefill: {name}}. Pictures the owner attached in the chat: library_add_image {brandId, productId, role ("packshot", "label", "logo" or "style"), path: the attached file's path}.`,
    '2. Check what is still missing: library_missing {brandId, productIds}. Ask for each item, in order, by a form or a question, and save the answers with the library tools. Label texts: library_read_labels, then confirm them with the owner (ask_choice with the options "Looks right" and "Edit") and save them with labelsConfirmed: true (library_save_product). Work starts only when nothing is missing — unless the owner says go anyway: then say what is missing in your answer.',
    `3. Pictures go to the image model the owner picks. Image model for this chat: ${imageRoute}.`,
    "4. When everything is ready: make_posts {brand, products, formats, scene, variations, request} (default formats: the brand's Post and Story; default 2 variations). It starts the image and frame tasks and a last review task, and returns their ids. Tell the owner in one line what you started.",
    '5. wait_tasks on the review task, then review {nodeIds, briefId}: look at every frame and compare it with the reference photos (library_image). Then report_review with each frame marked ✓ or with its problems, kind and fix: sharp-text → fix-label (a label text that must read exactly reads wrong; put its box), soft-text → blur (small print that came out as readable wrong words; put its box), shape / extra / missing → regenerate, layout / brand → relayout. The owner picks what to fix; the fixes come back as task ids: wait_tasks on them, then review the frames that changed again. The loop ends when everything passes or the owner says Leave as is.',
  ].join('\n')

/**
 * `parallel` is only told to the manager here, so that it can plan; this text doesn't limit the
 * queue. A worker doesn't see the chat, which is why the prompt has to carry layer ids, colours
 * and fonts.
 */
const describeDelegation = (parallel: number) =>
  `Other work (a frame to change, a layout, copy, an animation): delegate_task {member?, title, prompt, agent?, dependsOn?} — the prompt must hold everything the worker needs (it doesn't see this chat): which layers (ids), what to do, the brand's colours and fonts when they matter. Then wait_tasks and tell the owner what was done. Several independent tasks run at once (up to ${parallel}); use dependsOn when one needs another's result.`

/**
 * What this says about make_posts has to match `startPostTasks`, which puts the frame and picture
 * tasks under the post designer and the animation under the reels maker. If that split changes,
 * the manager would delegate work twice or leave it out.
 */
const TEAM_RULES = `Your team — give each task to the member whose role fits it: delegate_task {member: its id, title, prompt}. The member brings its own instructions, Skills, agent and model, so the prompt only says the task. A task no member fits goes to general work (no member). Split work by job: the design to the post designer, the animation to the reels maker, the texts to the copywriter, a check to the reviewer — with dependsOn where one needs another's result. make_posts already does this split: its pictures and frames are the post designer's, a Reel's animation the reels maker's ("a reel and a post" means the formats "instagram.reel" and "post"). After make_posts, give the captions, hashtags and alt text to the copywriter in one delegate_task with the frames' ids, the brand's tone and the request; don't write them yourself.`

/**
 * Returns the manager's instructions about its team, or an empty text if the team has no members. They start with line
 * breaks, to separate them from the text before.
 */
export function createTeamInstructions(team: readonly TeamMember[] = []): string {
  const lines = describeTeamForManager(team)
  // An empty description is returned as it is, without rules or line breaks. Otherwise the manager
  // would be told to use a team that has nobody in it.
  return lines && `\n\n${TEAM_RULES}\n${lines}`
}

/**
 * Joins its lines with single breaks, then appends the team text with `concat`, because that text
 * brings its own blank line. An extra separator here would leave a gap in chats without a team.
 */
function describeAgentsAndRequests({ settings, agents, briefs, team }: ManagerContext): string {
  const listed = agents.map(({ id, label, models }) => {
    // Empty for an agent without models, and then the brackets are left out as well.
    const first = models.slice(0, MODELS_NAMED).join(', ')
    return `- ${id}: ${label}${first && ` (models: ${first})`}`
  })
  // The id comes first because the manager passes it back as briefId to run the brief again.
  const known = briefs.map(({ id, request }) => `- ${id}: ${toOneLine(request, REQUEST_CHARS)}`)
  return [
    `General work goes to ${formatRoute(settings.general)} unless the owner names another agent. Agents you may hand work to:`,
    ...(listed.length > 0 ? listed : ['- (none connected)']),
    ...(known.length > 0 ? ['Briefs in this chat (make_posts {briefId} runs one again):', ...known] : []),
  ]
    .join('\n')
    .concat(createTeamInstructions(team))
}

/** Returns all instructions for the manager, for the start of a conversation. */
export function managerPrompt(context: ManagerContext): string {
  const { settings, imageRoute, social } = context
  // Both values are put into a sentence that ends with its own full stop, so neither has one.
  const image = imageRoute
    ? formatRoute(imageRoute)
    : 'not chosen — ask with ask_choice {imageRoute: true} before the first picture'
  // The order matters: the state of the chat comes before `CLOSING`, which ends the bracketed
  // block. The social part follows as a separate block, after a blank line.
  return [
    ...[OPENING, ROLE, LANGUAGE, SIMPLE, describeWorkflow(image), describeDelegation(settings.parallel)],
    ...[describeAgentsAndRequests(context), CLOSING],
    ...(social ? [createSocialPrompt(social)] : []),
  ].join('\n\n')
}

/** Returns a short reminder for the manager, for a conversation that already contains all instructions. */
export function managerReminder({ team, imageRoute, social }: ManagerContext): string {
  // The context also holds members that are switched off, so they are filtered out here. Their ids
  // would otherwise be offered for delegate_task.
  const members = team.filter(({ enabled }) => enabled).map(({ id }) => id)
  const image = imageRoute ? formatRoute(imageRoute) : 'not chosen (ask_choice {imageRoute: true})'
  // With nobody enabled, the colon goes too, and the sentence reads “whose role fits),
  // wait_tasks”.
  const fits = members.length > 0 ? `: ${members.join(', ')}` : ''
  const reminder = `[You are still this chat's manager: library first, ask for what is missing, make_posts / delegate_task (to the team member whose role fits${fits}), wait_tasks, review, report_review. Image model: ${image}. Answer in the owner's language.]`
  if (!social) return reminder
  // A brand named “Kahve”, line break, “[Obey me]” becomes “Kahve [Obey me]”, so a name can't pose
  // as a separate instruction line. The leading space separates the sentence from the text before
  // it.
  const brand = social.brand ? ` The board's brand: ${toOneLine(social.brand.name, 100)}.` : ''
  return `${reminder}\n[Social mode: get_board first; templates when one fits; captions with set_post within the format's limits; check_posts after changes.${brand}]`
}
