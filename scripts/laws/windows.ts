import { documentByChance, stepsByChance } from '../../engine/paint/chance/actions.ts'
import type { Dice } from '../../engine/paint/chance/layers.ts'
import { act, type Call, difference, open, type Play } from '../../engine/paint/chance/play.ts'
import { clock, Stage } from '../../engine/paint/chance/stage.ts'
import { commandByChance } from './any-command.ts'
import { Fault, type Law } from './law.ts'

interface Case extends Play {
  /** Where the other window looks meanwhile, by steps. */
  cameras: Call[]
}

/** What comes to each window by itself, not with the document. */
const FOR_ALL = new Set(['blurComes', 'pictureFails'])

const cameraOf = (d: Dice): Call => [
  'setCamera',
  { x: d.int(-200, 300), y: d.int(-200, 200), zoom: d.of([0.1, 0.5, 1, 1, 1.25, 2, 6]) },
]

/** Whatever the file tells of, in the order in which the other window hears it. */
function listen({ it }: Stage): Uint8Array[] {
  const heard: Uint8Array[] = []
  const take = it.takeEvents.bind(it)
  it.takeEvents = () => {
    const events = take()
    for (const event of events)
      if (event.type === 'DOCUMENT_CHANGED' || event.type === 'PEER_CHANGED') heard.push(event.bytes)
    return events
  }
  return heard
}

function openTwice(play: Play): Stage[] {
  const written = open(play)
  const bytes = written.call('encodeDocumentKiwi')
  written.end()
  clock.now = 1000
  return [0, 1].map(() => {
    const stage = new Stage()
    stage.call('loadKiwi', bytes, { page: '0:1' })
    return stage
  })
}

/** Two windows show the same file alike, wherever each has looked while it was edited in one of them. */
export const windows: Law<Case> = {
  caseOf(d) {
    const play: Case = { layers: documentByChance(d), steps: [], cameras: [], pace: d.of([0.01, 0.01, 0.3]) }
    const [scout, other] = openTwice(play) as [Stage, Stage]
    other.end()
    const count = d.of([2, 4, 8, 16])
    try {
      while (play.steps.length < count) {
        const steps = d.is(0.3) ? [[commandByChance(d, scout)]] : stepsByChance(d, scout)
        for (const calls of steps) {
          const step: Call[] = [['ids', 1000 + play.steps.length], ...calls]
          act(scout, step)
          play.steps.push(step)
          play.cameras.push(cameraOf(d))
        }
      }
    } finally {
      scout.end()
    }
    return play
  },
  play(each) {
    const [own, other] = openTwice(each) as [Stage, Stage]
    try {
      const heard = listen(own)
      for (const [at, step] of each.steps.entries()) {
        act(own, step)
        own.frames(2)
        act(
          other,
          step.filter(([name]) => FOR_ALL.has(name)),
        )
        for (const bytes of heard.splice(0)) other.call('applyChangesKiwi', bytes, 'peer')
        if (each.cameras[at]) act(other, [each.cameras[at]])
        other.frames(2)
      }
      // a hand at work writes the rest at its end
      if (own.it.busy || own.it.focus) return
      const { theme, view, insets, shownPage, camera } = own.it
      if (shownPage && shownPage !== other.it.shownPage) other.call('setCurrentPage', shownPage.key)
      Object.assign(other.it, { theme, view, insets })
      for (const place of [camera, other.it.camera]) {
        for (const stage of [own, other]) stage.call('setCamera', place)
        const where = difference(own.rested(), other.rested(), own.it.seen)
        if (where) throw new Fault(`Two windows differ: ${where} at ${JSON.stringify(place)}`)
      }
    } finally {
      own.end()
      other.end()
    }
  },
}
