import { Store } from '../controller/store.ts'

export interface AudioState {
  inCall: boolean
  muted: boolean
  /** This person only listens. */
  noMic: boolean
  /** Sessions. */
  speaking: readonly number[]
}

const IDLE: AudioState = { inCall: false, muted: false, noMic: false, speaking: [] }

/** What people's pages tell each other to get connected; the room carries it. */
export type CallSignal = { kind: 'rtc' } & (
  | { type: 'offer' | 'answer'; sdp: string }
  | { type: 'ice'; candidate: RTCIceCandidateInit }
  | { type: 'bye' }
)

/** One other person's voice. */
export interface Voice {
  /** How loud it is now, from 0 to 255. */
  level(): number
  end(): void
}

/** What the page's browser does for a call. */
export interface AudioDevices {
  microphone(): Promise<MediaStream>
  connection(servers: RTCIceServer[]): RTCPeerConnection
  play(stream: MediaStream): Voice
  /** After a call, whatever was opened for it. */
  close(): void
}

interface Line {
  connection: RTCPeerConnection
  voice: Voice | null
  /** The room said that they are in the call. Their offer may come before that. */
  announced: boolean
  /** Resolves `ended`. */
  end(): void
  ended: Promise<void>
}

/** Some work on a line. What a browser was doing on a connection that is closed meanwhile never answers. */
const within = (line: Line, work: () => Promise<void>): Promise<void> => Promise.race([work(), line.ended])

const METER_MS = 200
const SPEAKS_ABOVE = 18
const OFFER_AGAIN_MS = 2000

/**
 * People in a file who talk to each other, each connected with every other. Of two, the one with the lower session
 * offers.
 */
export class AudioCall {
  readonly #state = new Store<AudioState>(IDLE)
  readonly #lines = new Map<number, Line>()
  /** Each peer's signals, one after the other: a candidate that overtakes its offer would be lost. */
  readonly #work = new Map<number, Promise<void>>()
  #microphone: MediaStream | null = null
  #meter: ReturnType<typeof setInterval> | undefined
  #me = 0
  #wanted: readonly number[] = []
  /** Counts joins, so that a late microphone knows that its call is over. */
  #call = 0
  #joining = false

  constructor(
    private readonly devices: AudioDevices,
    private readonly send: (to: number, data: CallSignal) => void,
  ) {}

  readonly get = this.#state.get
  readonly subscribe = this.#state.subscribe
  /** The service's own, for connections from now on. */
  servers: RTCIceServer[] = []

  async join(): Promise<void> {
    if (this.get().inCall || this.#joining) return
    const call = ++this.#call
    this.#joining = true
    const microphone = await this.devices.microphone().catch(() => null)
    if (call !== this.#call) return stopTracks(microphone)
    this.#joining = false
    this.#microphone = microphone
    this.#meter = setInterval(() => this.#listen(), METER_MS)
    this.#state.set({ inCall: true, muted: !microphone, noMic: !microphone, speaking: [] })
  }

  leave(): void {
    this.#call++
    this.#joining = false
    if (!this.get().inCall) return
    for (const id of [...this.#lines.keys()]) {
      this.send(id, { kind: 'rtc', type: 'bye' })
      this.#drop(id)
    }
    stopTracks(this.#microphone)
    this.#microphone = null
    clearInterval(this.#meter)
    this.devices.close()
    this.#state.set(IDLE)
  }

  setMuted(muted: boolean): void {
    if (!this.get().inCall || !this.#microphone) return
    for (const track of this.#microphone.getAudioTracks()) track.enabled = !muted
    this.#state.set({ muted })
  }

  /** Connects with whoever is in the call now: sessions. */
  sync(me: number, inCall: readonly number[]): void {
    // sessions of an earlier connection to the room mean nothing any more
    if (me !== this.#me) for (const id of [...this.#lines.keys()]) this.#drop(id)
    this.#me = me
    this.#wanted = inCall.filter((id) => id !== me)
    if (!this.get().inCall || me === 0) return
    for (const [id, line] of [...this.#lines])
      if (this.#wanted.includes(id)) line.announced = true
      else if (line.announced) this.#drop(id)
    for (const id of this.#wanted) this.#offer(id)
  }

  signal(from: number, data: unknown): void {
    const signal = data as CallSignal | null
    if (signal?.kind !== 'rtc') return
    if (signal.type === 'bye') return this.#drop(from)
    if (this.get().inCall) this.#run(from, () => this.#answer(from, signal))
  }

  #run(id: number, step: () => Promise<void>): void {
    const done = (this.#work.get(id) ?? Promise.resolve())
      .then(step)
      .catch((error) => console.warn('[audio] signalling failed', error))
    this.#work.set(id, done)
  }

  async #answer(from: number, signal: CallSignal): Promise<void> {
    if (!this.get().inCall) return
    if (signal.type === 'offer') {
      // the other side began anew: its old connection is gone
      this.#drop(from)
      const line = this.#open(from)
      const { connection } = line
      return within(line, async () => {
        await connection.setRemoteDescription({ type: 'offer', sdp: signal.sdp })
        const answer = await connection.createAnswer()
        await connection.setLocalDescription(answer)
        this.send(from, { kind: 'rtc', type: 'answer', sdp: answer.sdp ?? '' })
      })
    }
    const line = this.#lines.get(from)
    if (!line) return
    const { connection } = line
    if (signal.type === 'answer')
      await within(line, () => connection.setRemoteDescription({ type: 'answer', sdp: signal.sdp }))
    else if (signal.type === 'ice') await within(line, () => connection.addIceCandidate(signal.candidate))
  }

  #offer(id: number): void {
    if (this.#lines.has(id) || id <= this.#me) return
    const line = this.#open(id)
    const { connection } = line
    this.#run(id, () =>
      within(line, async () => {
        const offer = await connection.createOffer()
        await connection.setLocalDescription(offer)
        if (this.#lines.get(id) === line) this.send(id, { kind: 'rtc', type: 'offer', sdp: offer.sdp ?? '' })
      }),
    )
  }

  #open(id: number): Line {
    const connection = this.devices.connection(this.servers)
    let end = () => {}
    const ended = new Promise<void>((done) => (end = done))
    const line: Line = { connection, voice: null, announced: this.#wanted.includes(id), end, ended }
    this.#lines.set(id, line)
    const microphone = this.#microphone
    const track = microphone?.getAudioTracks()[0]
    if (microphone && track) connection.addTrack(track, microphone)
    else connection.addTransceiver('audio', { direction: 'recvonly' })
    connection.onicecandidate = ({ candidate }) => {
      if (candidate) this.send(id, { kind: 'rtc', type: 'ice', candidate: candidate.toJSON() })
    }
    connection.ontrack = ({ streams, track: heard }) => {
      line.voice?.end()
      line.voice = this.devices.play(streams[0] ?? new MediaStream([heard]))
    }
    connection.onconnectionstatechange = () => {
      if (connection.connectionState !== 'failed' || this.#lines.get(id) !== line) return
      this.#drop(id)
      setTimeout(() => {
        if (this.get().inCall && this.#me !== 0 && this.#wanted.includes(id)) this.#offer(id)
      }, OFFER_AGAIN_MS)
    }
    return line
  }

  #drop(id: number): void {
    const line = this.#lines.get(id)
    if (!line) return
    this.#lines.delete(id)
    line.connection.close()
    line.end()
    line.voice?.end()
  }

  #listen(): void {
    const speaking = [...this.#lines].flatMap(([id, { voice }]) =>
      voice && voice.level() > SPEAKS_ABOVE ? [id] : [],
    )
    if (String(speaking) !== String(this.get().speaking)) this.#state.set({ speaking })
  }
}

function stopTracks(stream: MediaStream | null): void {
  for (const track of stream?.getTracks() ?? []) track.stop()
}
