import { SKILL_LIMITS } from '../../../../shared/ai/skills.ts'
import { fetchText, TextFetchError, type WebContext, type WebParts } from '../fetch-text.ts'

export const RAW_GITHUB_URL = 'https://raw.githubusercontent.com'
/**
 * Number of characters that a SKILL.md file may have in addition to its instructions, for the header with name and
 * description.
 */
const MAX_HEAD_LENGTH = 4096

/**
 * Returns the URL of the SKILL.md file itself. `skillUrl` can also be the URL of the skill's folder or repository on
 * GitHub.
 */
export function toRawSkillUrl(skillUrl: string): string {
  const address = skillUrl.trim()
  if (!URL.canParse(address))
    throw new TextFetchError('url: a full address like https://github.com/owner/repo/tree/main/skills/name')
  const url = new URL(address)
  const path = url.pathname.replace(/^\/+|\/+$/g, '')
  if (url.origin === RAW_GITHUB_URL)
    return /\.md$/i.test(path) ? url.href : `${RAW_GITHUB_URL}/${path}/SKILL.md`
  if (!/^(?:www\.)?github\.com$/.test(url.host)) return url.href
  const [owner, repo, kind, ref, ...rest] = path.split('/')
  if (!owner || !repo) throw new TextFetchError('That GitHub address names no repository.')
  if (!kind) return `${RAW_GITHUB_URL}/${owner}/${repo}/HEAD/SKILL.md`
  const file = rest.join('/')
  if ((kind === 'blob' || kind === 'raw') && ref && file)
    return `${RAW_GITHUB_URL}/${owner}/${repo}/${ref}/${file}`
  if (kind === 'tree' && ref) return `${RAW_GITHUB_URL}/${[owner, repo, ref, ...rest, 'SKILL.md'].join('/')}`
  throw new TextFetchError('Give a GitHub file (…/blob/…/SKILL.md) or folder (…/tree/…) address.')
}

export async function fetchSkill(
  skillUrl: string,
  context: WebContext,
  services: WebParts,
): Promise<{ text: string; source: string }> {
  const { text, from: source, type } = await fetchText(toRawSkillUrl(skillUrl), context, services)
  if (/text\/html/i.test(type) || /^\s*<(?:!doctype|html)/i.test(text))
    throw new TextFetchError(
      `${source} is a web page, not a SKILL.md: give the file's address (on GitHub, the …/blob/…/SKILL.md or the skill's folder).`,
    )
  if (text.length > SKILL_LIMITS.instructions + MAX_HEAD_LENGTH)
    throw new TextFetchError(
      "That skill's instructions are longer than 64 KB: Mirelo's skills hold up to 64 KB.",
    )
  return { text, source }
}
