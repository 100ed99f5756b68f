import { rm } from 'node:fs/promises'
import { newDocumentMessage } from '../../src/shared/document/index.ts'
import { composeSessionId, decodeMessage, encodeMessage } from '../../src/shared/schema/index.ts'
import { createDataFolderWithFile, findDifferences, sleep, waitUntilSynchronised } from './killed-service.ts'
import { RandomEditor } from './random-edits.ts'
import { bundleService, findFreePort, ServiceProcess } from './service-process.ts'
import { createStoredClientState, SimulatedClient } from './simulated-client.ts'

const CLIENT_COUNT = 4

export interface SeveralProcessesReport {
  /** The longest time until a change was acknowledged while one process was paused, in ms */
  back: number
  /** The longest time until a change was acknowledged while the processes were restarted, in ms */
  restarted: number
  acknowledged: number
  /** Changes that are missing or duplicated, and differences between the clients' copies */
  problems: string[]
}

/**
 * Simulates clients that edit a file through several processes of the service. First, the process that manages the
 * file's live session is paused for `pauseMs` ms, and another one takes over. When the first process continues, it must
 * notice that it has lost the session. Then each process is shut down and restarted.
 */
export async function editWhileProcessesFail(
  processCount: number,
  pauseMs: number,
): Promise<SeveralProcessesReport> {
  const start = decodeMessage(encodeMessage(newDocumentMessage()))
  const { data, key, tokens } = await createDataFolderWithFile(start)
  const bundle = await bundleService()
  const processes: ServiceProcess[] = []
  for (let i = 0; i < processCount; i++)
    processes.push(new ServiceProcess(bundle, data, await findFreePort(), true))
  /** The processes to which a load balancer would currently send clients */
  const sound = new Set(processes)
  const people: {
    disk: ReturnType<typeof createStoredClientState>
    link: SimulatedClient
    hand: RandomEditor
  }[] = []
  try {
    await Promise.all(processes.map((each) => each.start()))
    for (let i = 0; i < CLIENT_COUNT; i++) {
      const disk = createStoredClientState(start)
      const who = i % 2 === 0 ? 'owner' : 'editor'
      let turn = i
      const address = () => {
        const choice = [...sound]
        return `ws://127.0.0.1:${choice[turn++ % choice.length]!.port}/files/${key}/ws?token=${tokens[who]}`
      }
      people.push({
        disk,
        link: new SimulatedClient(disk, address),
        hand: new RandomEditor(composeSessionId(2 + i, 1), disk.table),
      })
    }
    const edit = async (ms: number) => {
      for (const end = Date.now() + ms; Date.now() < end; await sleep(10))
        for (const { link, hand } of people)
          if (Math.random() < 0.3 && link.disk.waiting.length < 50) link.edit(...hand.nextChange())
    }
    const longest = () => Math.max(0, ...people.map(({ link }) => Math.max(0, ...link.echoes.splice(0))))
    let acknowledged = 0
    const counted = () => {
      for (const { link } of people) acknowledged += link.echoes.length
      return longest()
    }

    await waitUntilSynchronised(people)
    await edit(1000)
    await waitUntilSynchronised(people)
    counted()
    // The first client has connected to the first process, so this process manages the file's live session.
    const [owner] = processes as [ServiceProcess]
    sound.delete(owner)
    owner.freeze()
    await edit(pauseMs)
    owner.resume()
    await edit(2000)
    await waitUntilSynchronised(people)
    const back = counted()
    sound.add(owner)

    for (const each of processes) {
      sound.delete(each)
      const ended = each.end('SIGTERM')
      await edit(500)
      await ended
      await each.start()
      sound.add(each)
      await edit(500)
    }
    await waitUntilSynchronised(people)
    const restarted = counted()
    const ask = (path: string) =>
      fetch(`${processes.at(-1)!.origin}${path}`, { headers: { authorization: `Bearer ${tokens.editor}` } })
    const problems = people.flatMap(({ link, disk }) => [
      ...link.problems,
      ...(disk.waiting.length > 0 ? [`${disk.waiting.length} changes never came back`] : []),
    ])
    problems.push(...(await findDifferences(ask, key, start, people)))
    return { back, restarted, acknowledged, problems }
  } finally {
    for (const { link } of people) link.stop()
    await Promise.all(processes.map((each) => each.end('SIGKILL')))
    for (const folder of [data, bundle]) await rm(folder, { recursive: true, force: true })
  }
}
