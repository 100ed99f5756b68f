/*
 * Turns the names of tools, the reports they return and lengths of time into short texts for the
 * user. A tool's name is looked up in a table of English texts, which are translated only when a
 * label is requested. Names that aren't in the table are made readable instead, so an unfamiliar
 * tool still gets a label. The functions keep no state, and those for elapsed time take the
 * current time or a number of seconds from the caller.
 */
import { t } from '../../../../../shared/i18n/index.ts'

/** Texts that describe each tool of the agents to the user, while the tool is running and after it has finished. */

type ToolTexts = readonly [running: string | null, over: string]

/**
 * These shared pairs give related tools the same wording. Changing one changes the label of each
 * tool in the table that refers to it.
 */
const VARIABLES: ToolTexts = ['Editing variables…', 'Edited variables']
const STYLE: ToolTexts = ['Making a style…', 'Made a style']
const LINKS: ToolTexts = ['Linking screens…', 'Linked screens']
const FLOWS: ToolTexts = ['Setting up the prototype…', 'Set up the prototype']
const COMMENTS: ToolTexts = ['Changing comments…', 'Changed comments']
const LIBRARIES: ToolTexts = ['Working with libraries…', 'Worked with libraries']
const MOTION: ToolTexts = ['Animating…', 'Animated layers']
const AUDIO: ToolTexts = ['Working on the sound…', 'Worked on the sound']
const ATTACHED: ToolTexts = ['Looking at the attached file…', 'Looked at the attached file']

/**
 * Keys have to match the tool names exactly, including upper and lower case. A null as the first
 * text means that there is no special wording while the tool runs; `runningToolLabel` then builds
 * one from the name, so `stop_task` is shown as "Stop task…" and, once finished, as "Stopped a
 * task".
 */
export const TOOL_TEXTS: Readonly<Record<string, ToolTexts>> = {
  get_selection: ['Looking at the selection…', 'Looked at the selection'],
  // the agents' own tools, with which they read attached files
  view_file: ATTACHED,
  Read: ATTACHED,
  get_metadata: ['Reading the layers…', 'Read the layers'],
  get_design_context: ['Reading the design…', 'Read the design'],
  get_screenshot: ['Taking a screenshot…', 'Took a screenshot'],
  get_variable_defs: ['Reading variables and styles…', 'Read variables and styles'],
  get_code_connect_map: ['Looking for connected code…', 'Looked for connected code'],
  describe_schema: ['Reading what layers can have…', 'Read what layers can have'],
  create_nodes: ['Creating layers…', 'Created layers'],
  update_nodes: ['Editing layers…', 'Edited layers'],
  set_properties: ['Changing properties…', 'Changed properties'],
  delete_nodes: ['Deleting layers…', 'Deleted layers'],
  duplicate_nodes: ['Duplicating layers…', 'Duplicated layers'],
  reparent_nodes: ['Moving layers…', 'Moved layers'],
  set_auto_layout: ['Setting auto layout…', 'Set auto layout'],
  bind_variable: ['Applying a variable…', 'Applied a variable'],
  apply_variable: ['Applying a variable…', 'Applied a variable'],
  create_variable_collection: VARIABLES,
  edit_variable_collection: VARIABLES,
  create_variable: VARIABLES,
  set_variable_value: VARIABLES,
  edit_variable: VARIABLES,
  set_variable_mode: ['Switching the mode…', 'Switched the mode'],
  create_paint_style: STYLE,
  create_text_style: STYLE,
  create_effect_style: STYLE,
  create_grid_style: STYLE,
  apply_style: ['Applying a style…', 'Applied a style'],
  list_commands: ['Looking for a command…', 'Looked for a command'],
  run_command: ['Running a command…', 'Ran a command'],
  add_interaction: LINKS,
  update_interaction: LINKS,
  remove_interaction: LINKS,
  set_flow_starting_point: FLOWS,
  remove_flow_starting_point: FLOWS,
  set_prototype_settings: FLOWS,
  get_prototype: ['Reading the prototype…', 'Read the prototype'],
  create_responsive_variant: ['Making a responsive version…', 'Made a responsive version'],
  pathfinder: ['Running a Pathfinder…', 'Ran a Pathfinder'],
  set_selection: ['Selecting the result…', 'Selected the result'],
  set_current_page: ['Going to another page…', 'Went to another page'],
  place_image: ['Placing the image…', 'Placed an image'],
  generate_image: ['Making an image…', 'Made an image'],
  animate: MOTION,
  set_keyframes: MOTION,
  remove_keyframes: MOTION,
  set_timeline: MOTION,
  add_animation: MOTION,
  edit_animation: MOTION,
  remove_animations: MOTION,
  apply_animation_style: MOTION,
  save_animation_style: MOTION,
  detach_animation_style: MOTION,
  add_audio: AUDIO,
  edit_audio: AUDIO,
  export_animation: ['Exporting…', 'Exported'],
  get_motion: ['Reading the animation…', 'Read the animation'],
  get_motion_frames: ['Watching the animation…', 'Watched the animation'],
  generate_sound: ['Making sound…', 'Made sound'],
  score_motion: ['Reading the animation’s beats…', 'Read the animation’s beats'],
  get_sound_mix: ['Listening to the mix…', 'Listened to the mix'],
  open_web_page: ['Reading a web page…', 'Read a web page'],
  capture_web_design: ['Bringing in a web page…', 'Brought in a web page'],
  list_repos: ['Looking at your repositories…', 'Looked at your repositories'],
  repo_tree: ['Looking through a repository…', 'Looked through a repository'],
  read_repo_file: ['Reading code…', 'Read code'],
  search_repo: ['Searching a repository…', 'Searched a repository'],
  list_local_files: ['Looking through your folders…', 'Looked through your folders'],
  read_file: ['Reading a file…', 'Read a file'],
  search_local_files: ['Searching your folders…', 'Searched your folders'],
  capture_app_window: ['Looking at another app…', 'Looked at another app'],
  get_skill: ['Reading a skill…', 'Read a skill'],
  list_skills: ['Reading your skills…', 'Read your skills'],
  create_skill: ['Adding a skill…', 'Added a skill'],
  update_skill: ['Changing a skill…', 'Changed a skill'],
  remove_skill: ['Removing a skill…', 'Removed a skill'],
  install_skill: ['Installing a skill…', 'Installed a skill'],
  find_skills: ['Looking for skills…', 'Looked for skills'],
  read_skill: ['Reading a skill…', 'Read a skill'],
  get_comments: ['Reading the comments…', 'Read the comments'],
  add_comment: ['Commenting…', 'Commented'],
  reply_comment: ['Replying…', 'Replied'],
  edit_comment: COMMENTS,
  resolve_comment: COMMENTS,
  delete_comment: COMMENTS,
  list_versions: ['Reading the version history…', 'Read the version history'],
  save_version: ['Saving a version…', 'Saved a version'],
  restore_version: ['Restoring a version…', 'Restored a version'],
  share_file: ['Sharing the file…', 'Shared the file'],
  export_nodes: ['Exporting…', 'Exported'],
  get_libraries: ['Reading the libraries…', 'Read the libraries'],
  set_library_enabled: LIBRARIES,
  accept_library_updates: LIBRARIES,
  swap_library: LIBRARIES,
  insert_library_component: LIBRARIES,
  set_dev_status: ['Setting the status…', 'Set the status'],
  publish_library: ['Publishing the library…', 'Published the library'],
  list_files: ['Looking at your files…', 'Looked at your files'],
  create_file: ['Creating a file…', 'Created a file'],
  file_action: ['Working on files…', 'Worked on files'],
  set_app_setting: ['Changing a setting…', 'Changed a setting'],
  list_plugins: ['Looking for a plugin…', 'Looked for a plugin'],
  get_app_settings: ['Reading your settings…', 'Read your settings'],
  run_plugin: ['Running a plugin…', 'Ran a plugin'],
  get_board: ['Reading the board…', 'Read the board'],
  list_formats: ['Looking at the formats…', 'Looked at the formats'],
  list_templates: ['Looking for templates…', 'Looked for templates'],
  new_post: ['Making a post…', 'Made a post'],
  apply_template: ['Applying a template…', 'Applied a template'],
  fill_slots: ['Filling in a post…', 'Filled in a post'],
  set_post: ['Editing posts…', 'Edited posts'],
  resize_post: ['Resizing posts…', 'Resized posts'],
  set_campaign: ['Working on a campaign…', 'Worked on a campaign'],
  check_posts: ['Checking the posts…', 'Checked the posts'],
  save_as_template: ['Saving a template…', 'Saved a template'],
  export_posts: [null, 'Exported posts'],
  delegate_task: ['Handing out a task…', 'Handed out a task'],
  wait_tasks: ['Waiting for the tasks…', 'Waited for the tasks'],
  stop_task: [null, 'Stopped a task'],
  ask_choice: ['Waiting for your answer…', 'Asked you'],
  show_form: ['Waiting for the form…', 'Opened a form'],
  make_posts: ['Starting the posts…', 'Started the posts'],
  review: ['Looking at the results…', 'Looked at the results'],
  report_review: ['Waiting for your answer…', 'Reported the review'],
  library_find: ['Searching the library…', 'Searched the library'],
  library_get: ['Reading the library…', 'Read the library'],
  library_missing: ['Checking what is missing…', 'Checked what is missing'],
  library_save_brand: [null, 'Saved the brand'],
  library_save_product: [null, 'Saved the product'],
  library_add_image: [null, 'Added a picture to the library'],
  library_read_labels: ['Reading the labels…', 'Read the labels'],
  library_image: ['Looking at a library picture…', 'Looked at a library picture'],
}

/**
 * Looks only at the table's own keys, because a tool name can be any string. Without this check, a
 * name such as "constructor" would find a member that every object inherits, which isn't a pair of
 * texts.
 */
const textsOf = (name: string): ToolTexts | undefined =>
  Object.hasOwn(TOOL_TEXTS, name) ? TOOL_TEXTS[name] : undefined

/**
 * Converts a tool's name to readable text. Names of tools from connectors start with the connector's name and "__",
 * which is removed.
 */
function readableToolName(name: string): string {
  // Uses the last "__", so that a name with several prefixes loses all of them. Without a "__",
  // the index is -1 and this value is meaningless, which is why the next line checks for the
  // separator again.
  const own = name.slice(name.lastIndexOf('__') + 2)
  // "docs__search_pages" becomes "search pages", and then "Search pages" with its first letter in
  // upper case. If nothing follows the separator, as in "docs__", the whole name is used and gives
  // "Docs". A name that consists only of underscores gives an empty text, which the callers have
  // to handle.
  const words = (name.includes('__') && own ? own : name).replaceAll('_', ' ').trim()
  return words.charAt(0).toUpperCase() + words.slice(1)
}

/**
 * Tries the table first, then the readable name with an ellipsis, and finally a general text for
 * names without any readable characters. Only the texts from the table and the general one are
 * translated; a label made from a name stays as the tool is called.
 */
export function runningToolLabel(name: string): string {
  const running = textsOf(name)?.[0]
  if (running) return t(running)
  const plain = readableToolName(name)
  return plain ? `${plain}…` : t('Working…')
}

/**
 * Follows the same order as `runningToolLabel`, but adds no ellipsis. It doesn't know whether the
 * tool succeeded: `ToolRow` also uses it for failed steps and shows the failure with an icon.
 */
export function finishedToolLabel(name: string): string {
  const over = textsOf(name)?.[1]
  return over ? t(over) : readableToolName(name) || t('Worked')
}

export const thinkingLabel = (): string => t('Thinking…')

/**
 * Sums up a list of steps by its last one, in the wording for a finished tool, whatever state that
 * step is in. An empty list means that no tool has been used yet, so the text is about thinking.
 */
export const stepsSummary = (steps: readonly { name: string }[]): string => {
  const last = steps.at(-1)
  return last ? finishedToolLabel(last.name) : t('Thinking')
}

/**
 * Answers that take less time than this show no time at all. At 4,999 ms the seconds are rounded
 * down to 4 and the text is empty; at 5,000 ms it is "5s".
 */
const MIN_ELAPSED_SECONDS = 5

/** Returns how long an answer has been running, or an empty text during its first seconds. */
export function elapsedLabel(startedAt: number | undefined, now: number): string {
  // A missing start time counts as zero seconds. If `now` is earlier than the start, the result is
  // negative. Both are below the minimum, so no time is shown.
  const seconds = startedAt ? Math.floor((now - startedAt) / 1000) : 0
  return seconds < MIN_ELAPSED_SECONDS ? '' : durationLabel(seconds)
}

/**
 * Expects whole seconds that aren't negative, because the value is shown without rounding;
 * `elapsedLabel` rounds down before it calls this.
 */
export function durationLabel(seconds: number): string {
  if (seconds < 60) return t('{s}s', { s: seconds })
  // Pads the seconds to two digits, so that 125 gives "2m 05s" and 60 gives "1m 00s". There is no
  // unit above minutes: 3,725 seconds are shown as "62m 05s".
  return t('{m}m {s}s', { m: Math.floor(seconds / 60), s: String(seconds % 60).padStart(2, '0') })
}

/**
 * Longer texts are left out completely instead of being cut. A text of exactly 60 characters is
 * still shown.
 */
const MAX_DETAIL_LENGTH = 60

/**
 * Returns what a tool reported after it finished, if the user can understand it. Returns an empty text for data, for
 * long texts, and for messages that merely report success.
 */
export function stepDetail(name: string, summary: string | undefined): string {
  // Trims first, so that a line break at the end doesn't make a single line count as several
  // below. Then the tool's own name is removed: for `create_nodes`, the summary "create_nodes: 3
  // layers" becomes "3 layers". The checks that follow depend on this order, since they look at
  // how the remaining text begins.
  const text = summary?.trim().replace(`${name}: `, '') ?? ''
  // A brace, bracket or angle bracket at the start is taken as a sign of structured data or
  // markup. The comparison with "everything applied" is case-sensitive and depends on the wording
  // of the tools' reports, so both have to change together.
  const isForAgents = /^[{[<]/.test(text) || text.includes('\n') || text.startsWith('everything applied')
  return isForAgents || text.length > MAX_DETAIL_LENGTH ? '' : text
}
