// Measures the file browser for an organisation with 2,000 people, 500 teams and 5,000 files: the time from a click in
// the sidebar until the page is visible. The first visit to a page loads its content from the cloud service, later
// visits from the store's copy.
import { mkdtempSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { CloudProcess, startApplicationAsUser } from '../../e2e/cloud-users.ts'
import { buildAll } from '../build.mjs'
import { root } from '../setup.mjs'

/**
 * `LIMIT_MS` is only printed next to the results. A slower page doesn't make the run fail.
 */
const [PEOPLE, TEAMS, FILES, ROUNDS, LIMIT_MS] = [2000, 500, 5000, 5, 100]
const FOLDERS_A_TEAM = 2

/** Adds people, teams and files to the database. It has only one organisation, whose owner is Ada. */
function fillOrganisation(dataFolder: string): void {
  // Resolves the database package from the cloud folder, so it is found among the dependencies
  // there.
  const Database = createRequire(join(root, 'cloud/package.json'))('better-sqlite3')
  const db = new Database(join(dataFolder, 'cloud.db'))
  const insert = (table: string, row: Record<string, unknown>) => {
    const names = Object.keys(row)
    // An array in a template string is joined with commas, so a row with `id` and `email` gives
    // `(id,email) VALUES (?,?)`. Keys and values are listed in the same order, so each value meets
    // its column.
    const sql = `INSERT INTO ${table} (${names}) VALUES (${names.map(() => '?')})`
    db.prepare(sql).run(...Object.values(row))
  }
  // Both queries take a row without a condition. They need the organisation to exist already, and
  // must run before other users are inserted.
  const { id: org_id } = db.prepare('SELECT id FROM orgs').get()
  const { id: ada } = db.prepare('SELECT id FROM users').get()
  const at = Date.now()
  // A single transaction saves a commit for each of the many rows, and an error leaves none of
  // them behind.
  db.transaction(() => {
    // Ada is the remaining person, so the ids end at `person1998`.
    for (let n = 0; n < PEOPLE - 1; n++) {
      const [id, email] = [`person${n}`, `person${n}@example.com`]
      const account = { provider: 'dev', subject: id, name: `Person ${n}`, created_at: at, confirmed_at: at }
      insert('users', { id, email, ...account })
      insert('org_people', { org_id, email, user_id: id, role: 'member', seat: 'full', joined_at: at })
    }
    for (let n = 0; n < TEAMS; n++) {
      const id = `team${n}`
      // Ada owns every tenth team
      const owner = n % 10 === 0 ? { owner_id: ada, email: 'ada@example.com' } : { owner_id: `person${n}` }
      const { email = `person${n}@example.com`, owner_id } = owner
      const access = { visibility: 'visible', org_access: 'editor' }
      insert('teams', { id, org_id, name: `Team ${n}`, ...access, owner_id, created_at: at })
      insert('team_members', { team_id: id, email, role: 'editor', admin: 1 })
      // Adds 19 members besides the owner. The steps of 37 reach at most 703, less than the 1999
      // people, so nobody is added twice and `person${n}` isn't repeated: team 0 gets person 37,
      // 74 and so on.
      for (let k = 1; k < 20; k++) {
        const member = `person${(n + k * 37) % (PEOPLE - 1)}@example.com`
        insert('team_members', { team_id: id, email: member, role: 'editor', admin: 0 })
      }
      for (let k = 0; k < FOLDERS_A_TEAM; k++) {
        const folder = { id: `folder${n}-${k}`, team_id: id, name: `Folder ${k}` }
        insert('folders', { ...folder, access: 'inherited', created_at: at })
      }
    }
    for (let n = 0; n < FILES; n++) {
      const key = `file${n}`
      // Files go round all teams first, then change folder: file 0 is in `folder0-0`, file 500 in
      // `folder0-1`, file 1000 in `folder0-0` again. Each folder ends up with 5 files.
      const folder_id = `folder${n % TEAMS}-${Math.floor(n / TEAMS) % FOLDERS_A_TEAM}`
      const file = { key, family: key, name: `File ${n}`, editor_type: 'design', org_id, folder_id }
      // Each file is 1 ms older than the one before, which makes File 0 the most recently updated.
      // The owners are `person0` to `person999`, so no file is Ada's.
      insert('files', { ...file, owner_id: `person${n % 1000}`, created_at: at, updated_at: at - n })
    }
  })()
  db.close()
}

await buildAll()
const data = mkdtempSync(join(tmpdir(), 'mirelo-orgs-'))
const cloud = new CloudProcess({ MIRELO_CLOUD_DATA: data })
await cloud.start()
let app = await startApplicationAsUser('Ada', cloud.origin)
try {
  let home = await app.frame('files')
  await home.locator('.home-space').click()
  await home.getByRole('menuitem', { name: 'Create organization…' }).click()
  await home.getByRole('textbox', { name: 'Organization name' }).fill('Studio')
  await home.getByRole('dialog').getByRole('button', { name: 'Create organization' }).click()
  // Wait until the organisation exists, because `fillOrganisation` reads its id from the database.
  await home.getByRole('button', { name: 'New team' }).first().waitFor()
  fillOrganisation(data)
  // The rows were written directly to the database, not through the application, so start it again
  // before measuring. The old frame ends with it and has to be fetched anew.
  await app.end('quit')
  app = await app.restart()
  home = await app.frame('files')
  await home.getByRole('button', { name: 'All teams' }).click()
  await home.getByText('Team 0', { exact: true }).first().waitFor()

  /** Clicks an entry of the sidebar. Returns the time until the text `shown` is visible on the page, in ms. */
  const go = (place: string, shown: string) =>
    home.evaluate(
      async ([place, shown]) => {
        const items = [...document.querySelectorAll<HTMLElement>('.home-sidebar button')]
        // The end of the text has to match, so `Team 10` doesn't find `Team 100`.
        const item = items.find(({ textContent }) => textContent?.endsWith(place!))!
        const start = performance.now()
        item.click()
        while (!document.querySelector('.home-main')?.textContent?.includes(shown!)) {
          if (performance.now() - start > 20_000) throw new Error(`${place} doesn't show ${shown}`)
          await new Promise(requestAnimationFrame)
        }
        // The text is in the document now but may not be painted yet, so one more frame is
        // included in the time.
        await new Promise(requestAnimationFrame)
        return performance.now() - start
      },
      [place, shown],
    )
  // The order matters: `go` would stop at once if the previous page already showed the text. `All
  // teams` therefore stands between the two pages that wait for `Folder 1`.
  const places = [
    ['All projects', 'File 0'],
    ['Team 0', 'Folder 1'],
    ['All teams', 'Team 1'],
    ['Team 10', 'Folder 1'],
    ['Drafts', 'No files in drafts'],
    ['Trash', 'Trash is empty'],
  ] as const
  const rounds: number[][] = []
  for (let round = 0; round < ROUNDS; round++) {
    const times: number[] = []
    for (const [place, shown] of places) times.push(await go(place, shown))
    if (process.env.VERBOSE) console.error(times.map(Math.round))
    rounds.push(times)
  }
  const print = (name: string, times: number[]) =>
    console.log(`orgs.${name} ${Math.max(...times).toFixed(0)} of ${LIMIT_MS} ms`)
  const [first, ...later] = rounds
  print('first', first!)
  const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1]!
  // Takes the median for each page over the four later rounds, and `print` then shows the slowest
  // page. Of 40, 50, 60 and 70 ms, the median taken is 60.
  print(
    'again',
    places.map((_, at) => median(later.map((times) => times[at]!))),
  )
} finally {
  // The folder is deleted last, after the cloud process that keeps its database there has stopped.
  await app.end()
  await cloud.stop()
  rmSync(data, { recursive: true, force: true })
}
process.exit(0)
