import { afterAll, beforeAll, expect, it } from 'vitest'
import { computer as newComputer } from '../../src/store/cloud/computer.ts'
import { newcomer } from '../testing/newcomer.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(async () => {
  for (const end of ends) await end()
  await cloud.stop()
})

async function computer() {
  const made = await newComputer(cloud.service.origin, { live: true })
  ends.push(made.end)
  return made
}

it('two computers see each other draw in one file', async () => {
  const [here, there, ada] = [await computer(), await computer(), await newcomer(cloud)]
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.draw(fileKey, 'Card')
  await here.signIn(await ada.login())
  await there.signIn(await ada.login())
  const copy = there.file('Plan')!
  await there.draw(copy.fileKey, 'Button')
  await expect.poll(() => here.layers(fileKey), { timeout: 10_000 }).toEqual(['Card', 'Button'])
  await here.draw(fileKey, 'Badge')
  await expect
    .poll(() => there.layers(copy.fileKey), { timeout: 10_000 })
    .toEqual(['Card', 'Button', 'Badge'])
})
