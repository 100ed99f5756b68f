/*
 * Makes one picture by running the Gemini CLI as a child program that may use only two tools of
 * the nanobanana extension. A run first writes its input pictures, a policy and a separate home
 * folder into `cwd`, then passes a prompt that names an input by its relative file name. While the
 * program runs, its JSON lines fill three variables: the assistant's text, the image paths in tool
 * results and a failure text. Afterwards the picture is looked up on disk, and the failure text
 * matters only if none is found.
 */
import { mkdir, stat, symlink, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { AiError, classifyProviderError } from '../../../shared/ai/errors.ts'
import { closestAspectRatio } from '../../../shared/ai/images.ts'
import { explainGoogleError } from './google-errors.ts'
import { type ImageAnswer, type ImageJob, referenceFileName } from './job.ts'
import {
  createExitError,
  errorTextOf,
  findAbsoluteImagePaths,
  findNewImages,
  type ProgramOptions,
  readFirstNewImage,
  runProgram,
  withoutPromptTags,
} from './run-program.ts'

const NANOBANANA = 'nanobanana'
const OUTPUT = 'nanobanana-output'
const extensionFolder = (home: string) => join(home, '.gemini/extensions', NANOBANANA)
/**
 * Any failure of `stat`, such as a missing folder, counts as not installed, so the promise doesn't
 * reject.
 */
export const hasNanobananaExtension = (home: string): Promise<boolean> =>
  stat(join(extensionFolder(home), 'gemini-extension.json')).then(
    () => true,
    () => false,
  )

const allowTool = (tool: string) =>
  `[[rule]]\nmcpName = "${NANOBANANA}"\ntoolName = "${tool}"\ndecision = "allow"\npriority = 900\n`
/**
 * The allow rules need a higher priority (900) than the rule for all tools (100), or the denial
 * would cover the two image tools as well.
 */
const POLICY = `# Mirelo image runs: only nanobanana's generate_image and edit_image
${allowTool('generate_image')}
${allowTool('edit_image')}
[[rule]]
toolName = "*"
decision = "deny"
priority = 100
`

/**
 * Tested on each tool result, even one without the status `error`, and at the end on the failure
 * text together with stderr.
 */
const KEY_PROBLEM =
  /No valid API key|API key not valid|API key is invalid|Authentication failed|GEMINI_API_KEY (?:environment variable )?(?:not found|is not set)|must specify the GEMINI_API_KEY/i
const NO_CREDITS = /prepayment credits are depleted|Payment Required/i

/**
 * Creates a home folder for the program. It contains only the settings and the extension that the program needs, and
 * none of the user's others.
 */
async function createCliHome(cwd: string, userHome: string): Promise<string> {
  const own = join(cwd, '.cli-home')
  const extensions = join(own, '.gemini/extensions')
  await mkdir(extensions, { recursive: true })
  const settings = { security: { auth: { selectedType: 'gemini-api-key' } } }
  await writeFile(join(own, '.gemini/settings.json'), JSON.stringify(settings, null, 2))
  // Without the extension in the user's home, no link is made and the run still starts. The type
  // `junction` matters only on Windows, where a normal link to a folder may need extra rights.
  if (await hasNanobananaExtension(userHome))
    await symlink(extensionFolder(userHome), join(extensions, NANOBANANA), 'junction')
  return own
}

/**
 * Builds the text for the image tool. An explicit `aspectRatio` wins over the one derived from
 * `size`: 1536 × 1024 alone gives 3:2. Parts that don't apply are falsy and are filtered out.
 */
function createToolPrompt({ prompt, image, references = [], aspectRatio, size }: ImageJob): string {
  const role = references[0]?.role
  const ratio = aspectRatio ?? closestAspectRatio(size)
  return [
    !image &&
      references.length > 0 &&
      `The given picture is Image 1${role ? ` (${role})` : ''}: use it as the reference and make a new picture.`,
    withoutPromptTags(prompt).trim(),
    ratio && `Make the picture in the ${ratio} aspect ratio.`,
  ]
    .filter(Boolean)
    .join('\n\n')
}

function createCliPrompt(job: ImageJob): string {
  const [reference] = job.references ?? []
  // The picture to edit comes before a reference, and of the references only the first is named.
  // The name must equal the one under which `createImageWithGeminiCli` saves the file, such as
  // `image-1.jpg` for a JPEG.
  const file = job.image ? 'image.png' : reference && referenceFileName(0, reference.mime)
  const words = 'as prompt the text between <prompt> and </prompt>, word for word.'
  return [
    file
      ? `Call the nanobanana edit_image tool exactly once, with file "${file}" and ${words}`
      : `Call the nanobanana generate_image tool exactly once, with outputCount 1 and ${words}`,
    'Use no other tool. When the picture is saved, answer with only its absolute path.',
    `<prompt>\n${createToolPrompt(job)}\n</prompt>`,
  ].join('\n\n')
}

/** Returns the paths of images in a tool's output, including relative paths. */
const findImagePaths = (output: string): string[] =>
  [...output.matchAll(/(?:\/|[\w-]+\/)[^"'`\s\\]+?\.(?:png|jpe?g|webp)(?![\w.])/gi)].map(([path]) => path)

export async function createImageWithGeminiCli(
  job: ImageJob,
  options: ProgramOptions & { key?: string | null },
): Promise<ImageAnswer> {
  const { cwd, home, key, env } = options
  await mkdir(cwd, { recursive: true })
  if (job.image) await writeFile(join(cwd, 'image.png'), job.image)
  for (const [i, { data, mime }] of (job.references ?? []).entries())
    await writeFile(join(cwd, referenceFileName(i, mime)), data)
  const policy = join(cwd, 'policy.toml')
  await writeFile(policy, POLICY)
  const args = ['-p', createCliPrompt(job), '--output-format', 'stream-json', '-e', NANOBANANA]
  args.push('--allowed-mcp-server-names', NANOBANANA, '--policy', policy, '--skip-trust')
  // Later entries replace those of `env`, so a given key wins over one in the environment. Without
  // a key or model, the values in `env` stay.
  const own = {
    ...env,
    GEMINI_CLI_HOME: await createCliHome(cwd, home),
    ...(job.model && { NANOBANANA_MODEL: job.model }),
    ...(key && { GEMINI_API_KEY: key, NANOBANANA_API_KEY: key }),
  }

  // Taken before the program starts, to tell its images from older files.
  const since = Date.now()
  const noted: string[] = []
  let response = ''
  let failure = ''
  const onLine = (line: Record<string, unknown>) => {
    const { type, role, content, status } = line
    if (type === 'message' && role === 'assistant' && typeof content === 'string') response += content
    if (type === 'tool_result') {
      // `JSON.stringify` returns undefined for a missing output, hence the fallback to an empty
      // text.
      const output = typeof line.output === 'string' ? line.output : (JSON.stringify(line.output) ?? '')
      noted.push(...findImagePaths(output))
      // A tool's error replaces an earlier failure, while the cases below use `||=` and fill in
      // only an empty one. A general error at the end therefore can't hide what the tool said.
      if (status === 'error' || KEY_PROBLEM.test(output)) failure = errorTextOf(line.error) || output
    }
    if (type === 'error') failure ||= errorTextOf(line.message) || errorTextOf(line.error)
    if (type === 'result' && status !== undefined && status !== 'success')
      failure ||= errorTextOf(line.error) || `The Gemini CLI stopped (${status}).`
  }
  const ended = await runProgram({ ...options, env: own }, args, {
    label: 'The Gemini CLI',
    signal: job.signal,
    onLine,
  })

  const named = [...findAbsoluteImagePaths(response), ...noted]
    .map((path) => resolve(cwd, path))
    // leave out the input images, which are directly in the working directory
    .filter((path) => resolve(path, '..') !== resolve(cwd))
  // Files in the output folder come before paths that were merely mentioned in the answer or in
  // tool results.
  const candidates = [...(await findNewImages(join(cwd, OUTPUT), since)), ...named]
  const answer = await readFirstNewImage(candidates, { since, within: [cwd], model: job.model })
  if (answer) return answer

  const told = `${failure}\n${ended.stderr}`
  // The check for an empty key is needed because `replaceAll` with an empty text would put '…'
  // between all characters.
  const withoutKey = (text: string) => (key ? text.replaceAll(key, '…') : text)
  // A key problem or spent credits may show up only in stderr, so both are tested before the
  // general errors below, which would give a less helpful message.
  if (KEY_PROBLEM.test(told))
    throw new AiError(
      'signed-out',
      'The nanobanana extension needs a Gemini API key. Add one in Settings › AI, or set it with “gemini extensions config nanobanana”.',
    )
  if (NO_CREDITS.test(told))
    throw new AiError(
      'rate-limited',
      'Your Gemini API credits have run out. Add credits in Google AI Studio, or pick another image provider.',
    )
  if (failure) throw classifyProviderError(withoutKey(explainGoogleError(failure)))
  const { code, stderr } = ended
  throw (
    createExitError('The Gemini CLI', { code, stderr: withoutKey(stderr) }) ??
    new AiError('bad-output', "The Gemini CLI didn't make a picture.")
  )
}
