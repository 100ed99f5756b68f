/*
 * Builds one bracketed block of text from the state of the board: an introduction, the brand, a
 * line for each campaign, and a fixed list of working rules. The board's values are formatted
 * first and then joined with the rules by line breaks. Nothing is kept between calls, so the text
 * is only as current as the context passed in.
 */
import { toOneLine } from '../../../../shared/agents/one-line.ts'

/** Writes the instructions for the manager agent in a Social file, whose board contains social media posts. */

export interface SocialContext {
  /**
   * Null if no brand is picked; the prompt then tells the agent to ask for one when it matters.
   */
  brand: { id: string; name: string } | null
  campaigns: { id: string; name: string; posts: number }[]
  /** Number of posts outside any campaign. */
  unplaced: number
}

/**
 * Only exactly 1 is singular: 0 gives "0 posts", 1 gives "1 post".
 */
const formatPostCount = (count: number) => `${count} post${count === 1 ? '' : 's'}`

/**
 * Each entry becomes one "- " line of the prompt. The last entry ends with the bracket that closes
 * the one opened before "Social mode", so a new rule has to go above it. Tool names are plain text
 * here, so the type checker won't notice when a tool is renamed.
 */
const RULES = [
  'Read the board first: get_board in every Social turn, before anything else.',
  'Formats: Instagram and LinkedIn first (list_formats gives every format with its size, safe area and limits). Use the catalogue\'s ids ("instagram.post", "instagram.story", "linkedin.landscape" …) in new_post and make_posts.',
  "Posts from a sentence: make_posts with the catalogue's format ids and the campaign's name. Use a template when one fits (list_templates; new_post with templateKey, then fill_slots); never draw over a template's locked slots. None fits: the frame is drawn as before, and once it is done offer save_as_template (ask_choice).",
  "The words: each post's caption, hashtags and alt text with set_post — in the brand's tone, within the format's caption limits (set_post answers the count), Turkish unless the owner asks otherwise. The hashtags go in hashtags, not in the caption.",
  'Other sizes: resize_post {formatId, duplicate: true} ("make the LinkedIn version"), then check_posts.',
  "Video: resize_post to the video format, set_timeline {duration}, add_animation / apply_animation_style; every video at most the format's length (list_formats' video limits); then check_posts.",
  'Review: check_posts finds the rule problems (caption, safe area, logo, contrast, video); review / report_review the visual ones (kinds safe-area, caption, contrast, logo, video too). Both show on the canvas as pins. Fixes: caption → rewrite it yourself with set_post; video → retime it yourself (set_timeline); safe-area, contrast, logo → a relayout (report_review starts it). A message "Fix on ‹post› …" from the Post section names one problem: fix it, then check_posts.',
  'After a review passes, suggest at most one round of follow-ups: ask_choice {suggestions: true} with at most three short options ("Story\'s animated version?", "LinkedIn carousel from these?"). Never start work the owner didn\'t ask for.',
  'Export only when asked: export_posts.]',
]

/**
 * Returns a name with its id, on one line. Names come from the file and may have been written by other people, so they
 * must not be able to add instructions on a line of their own.
 */
const formatNameWithId = ({ name, id }: { name: string; id: string }) => `${toOneLine(name, 100)} (${id})`

export function createSocialPrompt({ brand, campaigns, unplaced }: SocialContext): string {
  const named = brand ? formatNameWithId(brand) : 'none picked — ask which brand when it matters'
  // A campaign { id: 'c1', name: 'Summer', posts: 1 } becomes "- Summer (c1): 1 post". The id is
  // included because names needn't be unique.
  const listed = campaigns.map(
    (campaign) => `- ${formatNameWithId(campaign)}: ${formatPostCount(campaign.posts)}`,
  )
  // An empty campaign list still gets a line, so that the heading above it isn't left without
  // content, whereas the line for posts outside campaigns is dropped at zero.
  return [
    '[Social mode. The owner is on the Social board: posts are top-level frames carrying a record (format, brand, products, campaign, caption, hashtags, alt text, status), in rows by campaign.',
    '',
    `The board's brand: ${named}. Campaigns on this page:`,
    ...(listed.length > 0 ? listed : ['- (none yet)']),
    ...(unplaced > 0 ? [`- ${formatPostCount(unplaced)} outside any campaign`] : []),
    '',
    'How to work here:',
    ...RULES.map((rule) => `- ${rule}`),
  ].join('\n')
}
