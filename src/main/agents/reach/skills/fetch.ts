/*
 * Downloads a skill's SKILL.md from an address that a person would copy from the browser. The
 * address is first rewritten to the raw file, then fetched, and the text is rejected if it is a
 * web page or too long. Problems are thrown as `SkillFetchError`.
 */
import { SKILL_LIMITS } from '../../../../shared/ai/skills.ts'
import { fetchText, SkillFetchError, type WebContext, type WebParts } from '../web-text.ts'

export const RAW = 'https://raw.githubusercontent.com'
/** Maximum length of the part before a skill's instructions, in characters. */
const MAX_HEAD_LENGTH = 4096

/** Returns the URL of a SKILL.md file. The given URL can also lead to its folder or repository on GitHub. */
export function rawSkillUrl(given: string): string {
  const address = given.trim()
  if (!URL.canParse(address))
    throw new SkillFetchError('url: a full address like https://github.com/owner/repo/tree/main/skills/name')
  const url = new URL(address)
  // Without outer slashes, "/ada/skills/" splits into exactly two parts.
  const path = url.pathname.replace(/^\/+|\/+$/g, '')
  if (url.origin === RAW) return /\.md$/i.test(path) ? url.href : `${RAW}/${path}/SKILL.md`
  // Other hosts have no known folder layout, so their address must already lead to the file.
  if (!/^(?:www\.)?github\.com$/.test(url.host)) return url.href
  const [owner, repo, kind, ref, ...rest] = path.split('/')
  if (!owner || !repo) throw new SkillFetchError('That GitHub address names no repository.')
  // HEAD stands for the default branch, whatever its name.
  if (!kind) return `${RAW}/${owner}/${repo}/HEAD/SKILL.md`
  const file = rest.join('/')
  if ((kind === 'blob' || kind === 'raw') && ref && file) return `${RAW}/${owner}/${repo}/${ref}/${file}`
  // "ada/skills/tree/main/dark" becomes "ada/skills/main/dark/SKILL.md".
  if (kind === 'tree' && ref) return `${RAW}/${[owner, repo, ref, ...rest, 'SKILL.md'].join('/')}`
  throw new SkillFetchError('Give a GitHub file (…/blob/…/SKILL.md) or folder (…/tree/…) address.')
}

export async function fetchSkill(
  address: string,
  context: WebContext,
  parts: WebParts,
): Promise<{ text: string; source: string }> {
  const { text, from: source, type } = await fetchText(rawSkillUrl(address), context, parts)
  // Checks the text too, since the content type can be missing or wrong.
  if (/text\/html/i.test(type) || /^\s*<(?:!doctype|html)/i.test(text))
    throw new SkillFetchError(
      `${source} is a web page, not a SKILL.md: give the file's address (on GitHub, the …/blob/…/SKILL.md or the skill's folder).`,
    )
  if (text.length > SKILL_LIMITS.instructions + MAX_HEAD_LENGTH)
    throw new SkillFetchError(
      "That skill's instructions are longer than 64 KB: Mirelo's skills hold up to 64 KB.",
    )
  return { text, source }
}
