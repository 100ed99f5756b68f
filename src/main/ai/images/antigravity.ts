/*
 * Makes or edits a picture by letting the agent's program use its own image tool, then looks for
 * the file that it saved. The input images go into the working directory, and a project file for
 * this run goes into the user's home. While the program runs, its output lines yield the
 * conversation id, the answer, mentioned image paths and errors. Afterwards the possible files are
 * tried in order, and a picture that is found counts even if an error was reported.
 */
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { AiError, classifyProviderError } from '../../../shared/ai/errors.ts'
import { AGY_DEFAULT_MODEL } from '../cli/antigravity.ts'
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

const DENIED = ['mcp(*)', 'command(*)', 'unsandboxed(*)', 'read_url(*)', 'execute_url(*)']

/**
 * Returns the text of a project's settings file. A separate project is created for each run, because in a shared
 * project the agent could see the images of other runs.
 */
const createProject = (id: string, folder: string): string =>
  JSON.stringify(
    {
      id,
      name: 'Mirelo images',
      projectResources: { resources: [{ folderUri: `file://${encodeURI(folder)}` }] },
      permissionGrants: { permissionGrants: { allow: [], deny: DENIED } },
      v2Migrated: true,
    },
    null,
    2,
  )

/**
 * Returns the id and the settings file of the project for one run, whose working directory is `folder`. The file must
 * be in the folder in which the program looks for projects.
 */
const projectFileOf = (home: string, folder: string) => {
  // Only the last part of the folder's path is used: `/tmp/run-7` gives an id ending in `run-7`.
  // Runs at the same time therefore need folders with different names, or they would share a
  // project file.
  const id = `quorixv2-images-${basename(folder)}`
  return { id, file: join(home, '.gemini/config/projects', `${id}.json`) }
}

/**
 * Finds the file from the same two values that were used to create it. A file that is already gone
 * is no error.
 */
export const deleteProject = (home: string, folder: string): Promise<void> =>
  rm(projectFileOf(home, folder).file, { force: true })

function createImagePrompt(job: ImageJob): string {
  const { image, mask, reference, references = [], aspectRatio, size } = job
  // These names must match the files that `createImageWithAntigravity` writes. Inputs that the job
  // lacks are filtered out.
  const files = [
    image && 'image.png (the picture to edit)',
    mask && 'mask.png (a mask: change only where it is transparent)',
    reference && 'reference.png (a reference for style and content)',
    ...references.map(
      ({ mime, role }, i) => `${referenceFileName(i, mime)} (Image ${i + 1}${role ? `: ${role}` : ''})`,
    ),
  ].filter(Boolean)
  // An aspect ratio takes precedence over a size. A size of 1536 × 1024 also gets its ratio in the
  // text, as 1.500:1.
  const shape = aspectRatio
    ? ` Make it in the ${aspectRatio} aspect ratio.`
    : size
      ? ` Make it ${size.width} × ${size.height} px or the closest aspect ratio you can (${(size.width / size.height).toFixed(3)}:1).`
      : ''
  return [
    files.length > 0 && `Look at these files in your workspace with view_file: ${files.join(', ')}.`,
    references.length > 0 &&
      'Pass every one of these pictures to generate_image as its input images, in this order.',
    `Use your generate_image tool once to make ${image ? 'the edited' : 'this'} picture.${shape}`,
    image &&
      "Keep the picture's framing: the same composition, size and position of everything that should not change.",
    `The request: ${withoutPromptTags(job.prompt)}`,
    'Use no other tool. When the picture is saved, answer with only its absolute path.',
  ]
    .filter(Boolean)
    .join('\n\n')
}

export async function createImageWithAntigravity(
  job: ImageJob,
  options: ProgramOptions,
): Promise<ImageAnswer> {
  const { cwd, home } = options
  const model = job.model && job.model !== 'default' ? job.model : AGY_DEFAULT_MODEL
  await mkdir(cwd, { recursive: true })
  // Also used after the run to tell the inputs from the agent's picture.
  const inputs = Object.entries({
    'image.png': job.image,
    'mask.png': job.mask,
    'reference.png': job.reference,
    ...Object.fromEntries(
      (job.references ?? []).map(({ data, mime }, i) => [referenceFileName(i, mime), data]),
    ),
  }).flatMap(([name, data]) => (data ? [{ path: join(cwd, name), data }] : []))
  for (const { path, data } of inputs) await writeFile(path, data)

  const { id: project, file } = projectFileOf(home, cwd)
  await mkdir(dirname(file), { recursive: true })
  // The file must exist before the start, because `--project` refers to it by its id.
  await writeFile(file, createProject(project, cwd), { mode: 0o600 })
  const args = ['-p', createImagePrompt(job), '--output-format', 'stream-json', '--model', model]
  args.push('--project', project, '--disable-slash-commands')

  // Taken after the inputs are written and before the program starts, so it separates older files
  // from those of this run.
  const since = Date.now()
  const noted: string[] = []
  let conversation = ''
  let response = ''
  let failure = ''
  const onLine = (line: Record<string, unknown>) => {
    const step = (line.step_update ?? {}) as Record<string, unknown>
    const result = line.result as Record<string, unknown> | undefined
    // The first id found is kept for the whole run.
    for (const id of [line.conversation_id, step.conversation_id])
      if (!conversation && typeof id === 'string') conversation = id
    const info = (step.tool_info ?? {}) as Record<string, unknown>
    // `JSON.stringify` returns undefined for a missing output, hence the fallback. Of several
    // paths in one output, the last comes first.
    noted.push(...findAbsoluteImagePaths(JSON.stringify(info.output) ?? '').reverse())
    if (step.step_type === 'agent_response' && typeof step.text_delta === 'string')
      response += step.text_delta
    // A failed step without an error text keeps the earlier message.
    if (step.state === 'ERROR') failure = errorTextOf(info.error) || failure
    if (!result) return
    // The final response replaces the pieces collected so far, so its text isn't there twice.
    if (typeof result.response === 'string') response = result.response
    if (result.status !== undefined && result.status !== 'SUCCESS')
      failure = errorTextOf(result.error) || `Antigravity stopped (${result.status}).`
  }
  // The caller's promise also waits until the project file is deleted. A failed deletion doesn't
  // reject it.
  const uses = (ended: Promise<void>) =>
    options.uses?.(ended.then(() => deleteProject(home, cwd)).catch(() => {}))
  const ended = await runProgram({ ...options, uses }, args, {
    label: 'Antigravity',
    signal: job.signal,
    onLine,
  })

  // The id comes from the program's output and becomes part of a path. Only letters, digits, `_`
  // and `-` are accepted, so neither an empty id nor one like `../x` leads to another folder.
  const brain = /^[\w-]+$/.test(conversation)
    ? join(home, '.gemini/antigravity-cli/brain', conversation)
    : null
  // The order matters, as the first suitable file is used: new images in the conversation's
  // folder, then paths from the answer, then those noted from tool outputs.
  const candidates = [
    ...(brain ? await findNewImages(brain, since, 3) : []),
    // leave out the input images, which the agent may also mention
    ...[...findAbsoluteImagePaths(response), ...noted].filter(
      (named) => isAbsolute(named) && !inputs.some(({ path }) => path === resolve(named)),
    ),
  ]
  const within = brain ? [cwd, brain] : [cwd]
  const answer = await readFirstNewImage(candidates, { since, within, model })
  if (answer) return answer
  // Reached only without a picture. An error reported in the output says more than the exit code,
  // so it goes first.
  if (failure) throw classifyProviderError(explainGoogleError(failure))
  throw (
    createExitError('Antigravity', ended) ?? new AiError('bad-output', "Antigravity didn't make a picture.")
  )
}
