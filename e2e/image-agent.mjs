/**
 * A stand-in for the image agents `gemini` and `agy`, whose name is the first argument. In the folder that
 * MIRELO_IMAGE_AGENT names, it reads what to do from `plan.json` ({ wait, save, named, fail, stderr, code }) and writes
 * its arguments and environment to `given.json`.
 */
import { copyFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'

const [name, ...args] = process.argv.slice(2)
const folder = process.env.MIRELO_IMAGE_AGENT
const {
  wait = 0,
  save,
  named,
  fail,
  stderr = '',
  code = 0,
} = JSON.parse(readFileSync(join(folder, 'plan.json')))
const say = (line) => process.stdout.write(`${JSON.stringify(line)}\n`)
const session = 'c-1'

const { HOME, GEMINI_CLI_HOME, GEMINI_API_KEY, NANOBANANA_MODEL } = process.env
const project = args.includes('--project') && args[args.indexOf('--project') + 1]
const given = {
  name,
  args,
  pid: process.pid,
  cwd: process.cwd(),
  files: readdirSync('.'),
  env: { GEMINI_CLI_HOME, GEMINI_API_KEY, NANOBANANA_MODEL },
  project: project && readFileSync(join(HOME, '.gemini/config/projects', `${project}.json`), 'utf8'),
}
writeFileSync(join(folder, 'given.json'), JSON.stringify(given))

if (name === 'agy') say({ event: 'init', conversation_id: session })
await new Promise((done) => setTimeout(done, wait))
if (save) {
  const home = name === 'agy' ? join(HOME, '.gemini/antigravity-cli/brain', session) : process.cwd()
  const path = resolve(home, save)
  mkdirSync(dirname(path), { recursive: true })
  copyFileSync(join(folder, 'picture.png'), path)
}
const answer = named ?? 'Done.'
if (name === 'gemini') {
  say({ type: 'message', role: 'assistant', content: answer })
  say({ type: 'result', status: fail ? 'error' : 'success', ...(fail && { error: { message: fail } }) })
} else {
  const result = { status: fail ? 'ERROR' : 'SUCCESS', response: answer, ...(fail && { error: fail }) }
  say({ event: 'result', result })
}
process.stderr.write(stderr)
process.exitCode = code
