import { cp, mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createTestUser } from '../testing/newcomer.ts'
import type { TestCloud } from '../testing/service.ts'
import { TestComputer } from './fixture.ts'
import { pickAt } from './teamwork.ts'

/** Maximum number of computers, including the first one. */
const MAX_COMPUTERS = 3

/**
 * A random test. Its user, Ada, works before she has an account, copies her folder to other computers, and signs in on
 * each of them at some time.
 */
export class FirstSignInTest {
  readonly homes: TestComputer[] = []
  readonly told: string[] = []
  doing = 'it begins'
  /** For each computer, the layers that may exist only in its folder */
  readonly #only = new Map<TestComputer, Set<string>>()
  readonly #backedUp = new Map<string, Set<string>>()
  readonly #drawn = new Set<string>()
  /** Layers that are lost because a backup without them was restored */
  readonly #lostByRestore = new Set<string>()

  constructor(private readonly cloud: TestCloud) {}

  async setUpFirstComputer() {
    const first = new TestComputer('A', await createTestUser(this.cloud), this.cloud.service.origin)
    first.isLoggedOut = true
    await this.#add(first, new Set())
    await this.#make(first)
  }

  async #add(home: TestComputer, only: ReadonlySet<string>, folder?: string) {
    this.homes.push(home)
    this.#only.set(home, new Set(only))
    await home.start(folder)
  }

  async #draw(home: TestComputer, fileKey: string, name: string) {
    const layer = `Layer ${this.#drawn.size + 1}`
    try {
      await home.at.draw(fileKey, layer)
    } catch (error) {
      // the file can't be edited yet, because another computer is still uploading it
      if ((error as { code?: string }).code === 'unavailable') return
      throw error
    }
    this.#drawn.add(layer)
    this.#only.get(home)!.add(layer)
    this.told.push(`${home.name}${home.isLoggedOut ? '' : ' (logged in)'} draws ${layer} in ${name}`)
  }

  async #make(home: TestComputer) {
    const name = `Plan ${this.told.length}`
    await this.#draw(home, (await home.at.api.workspace.createFile({ name })).fileKey, name)
  }

  /** Waits until a computer has uploaded all changes, so that nothing is lost when its folder is replaced. */
  async #waitForUploads(home: TestComputer) {
    if (home.isLoggedOut) return
    await home.waitForUploads()
    this.#only.get(home)!.clear()
  }

  async performRandomAction(random: () => number) {
    const home = pickAt(this.homes, random())!
    const only = this.#only.get(home)!
    const act = Math.floor(random() * 10)
    this.doing = `${home.name}: ${act}`
    if (act < 5) {
      const file = pickAt(await home.at.api.workspace.listFiles({ in: 'drafts' }), random())!
      await this.#draw(home, file.fileKey, file.name)
    } else if (act === 5) await this.#make(home)
    else if (act === 6) await home.logIn()
    else if (act === 7) {
      await this.#waitForUploads(home)
      await home.backUp()
      this.#backedUp.set(home.backups.at(-1)!, new Set(only))
    } else if (act === 8) await this.#restore(home, random)
    else if (this.homes.length < MAX_COMPUTERS) {
      await this.#waitForUploads(home)
      const folder = await mkdtemp(join(tmpdir(), 'mirelo-copied-'))
      const from = await home.at.quit()
      // Wait until all records are written to disk. While a record is being written, it is missing in the folder and
      // would be missing in the copy.
      await new Promise((done) => setTimeout(done, 300))
      await cp(from, folder, { recursive: true })
      await home.start(from)
      const copy = new TestComputer('ABC'[this.homes.length]!, home.account, home.origin)
      copy.isLoggedOut = home.isLoggedOut
      this.told.push(`${home.name} is copied to ${copy.name}`)
      await this.#add(copy, only, folder)
    }
  }

  async #restore(home: TestComputer, random: () => number) {
    const backup = pickAt(home.backups, random())
    if (!backup) return
    await this.#waitForUploads(home)
    const kept = this.#backedUp.get(backup)!
    const others = this.homes.filter((other) => other !== home).map((other) => this.#only.get(other)!)
    for (const layer of this.#only.get(home)!)
      if (!kept.has(layer) && !others.some((only) => only.has(layer))) this.#lostByRestore.add(layer)
    this.#only.set(home, new Set(kept))
    const isEmptied = random() < 0.5
    this.told.push(`${home.name} gets backup ${home.backups.indexOf(backup)}${isEmptied ? ' alone' : ''}`)
    await home.restore(backup, isEmptied)
  }

  /** Returns the layers that are missing, exist twice, or aren't on all computers. */
  async findLayerProblems(): Promise<string[]> {
    const faults: string[] = []
    for (const { name, at } of this.homes) {
      await at.drafts.sync()
      const found: string[] = []
      for (const { fileKey } of await at.api.workspace.listFiles({ in: 'drafts' })) {
        await at.api.files.open(fileKey, { mode: 'view' })
        found.push(...((await at.layers(fileKey)) as string[]))
      }
      for (const layer of this.#drawn) {
        const times = found.filter((each) => each === layer).length
        if (times > 1 || (times === 0 && !this.#lostByRestore.has(layer)))
          faults.push(`${name}: ${layer} ${times} times`)
      }
    }
    return faults
  }
}
