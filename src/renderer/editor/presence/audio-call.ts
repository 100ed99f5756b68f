import { Store } from '../controller/store.ts'

export interface AudioState {
  inCall: boolean
  muted: boolean
  /** Whether there is no microphone, so that the user can only listen. */
  noMic: boolean
  /** Session numbers of the participants who are speaking now. */
  speaking: readonly number[]
}

const IDLE: AudioState = { inCall: false, muted: false, noMic: false, speaking: [] }

/**
 * A message between two participants that sets up or ends their audio connection. It is sent through the file's room,
 * its live session at the service.
 */
export type CallSignal = { kind: 'rtc' } & (
  | { type: 'offer' | 'answer'; sdp: string }
  | { type: 'ice'; candidate: RTCIceCandidateInit }
  | { type: 'bye' }
)

/** The audio of another participant, while it is being played. */
export interface Voice {
  /** Returns the current loudness, from 0 to 255. */
  level(): number
  end(): void
}

/** The browser's audio functions that a call needs. */
export interface AudioDevices {
  microphone(): Promise<MediaStream>
  connection(servers: RTCIceServer[]): RTCPeerConnection
  play(stream: MediaStream): Voice
  /** Releases the audio resources that were opened to play and measure voices. Called when the user leaves the call. */
  close(): void
}

/** The user's connection to one other participant. */
interface ParticipantConnection {
  connection: RTCPeerConnection
  voice: Voice | null
  /**
   * Whether the room has already reported that this participant is in the call. Their offer can arrive before this
   * report, and the connection must not be closed then.
   */
  announced: boolean
  /** Resolves `ended`. Called when the connection is closed. */
  end(): void
  ended: Promise<void>
}

/**
 * Runs an operation on a connection, and stops waiting for it when the connection is closed. Browsers never finish the
 * pending operations of a closed connection.
 */
const runUntilClosed = (participant: ParticipantConnection, work: () => Promise<void>): Promise<void> =>
  Promise.race([work(), participant.ended])

/** How often the loudness of voices is measured, in ms. */
const LOUDNESS_INTERVAL_MS = 200
/** Loudness above which a participant counts as speaking, from 0 to 255. */
const SPEAKING_LOUDNESS = 18
/** Delay before a failed connection is set up again, in ms. */
const RECONNECT_DELAY_MS = 2000

/**
 * The audio call between people in a file. Every participant has a direct connection to every other one. Of any two,
 * the one with the lower session number offers the connection.
 */
export class AudioCall {
  readonly #state = new Store<AudioState>(IDLE)
  readonly #connections = new Map<number, ParticipantConnection>()
  /**
   * The last signal in each participant's queue. Signals are processed one after another, because a network candidate
   * would be lost if it were processed before the offer that it belongs to.
   */
  readonly #work = new Map<number, Promise<void>>()
  #microphone: MediaStream | null = null
  #meter: ReturnType<typeof setInterval> | undefined
  #me = 0
  #participants: readonly number[] = []
  /**
   * Increases whenever the user joins or leaves. If it has changed by the time the browser grants access to the
   * microphone, the user has already left the call.
   */
  #call = 0
  #joining = false

  constructor(
    private readonly devices: AudioDevices,
    private readonly send: (to: number, data: CallSignal) => void,
  ) {}

  readonly get = this.#state.get
  readonly subscribe = this.#state.subscribe
  /**
   * Servers that relay audio if a direct connection isn't possible. The service provides them, and new connections use
   * them.
   */
  servers: RTCIceServer[] = []

  async join(): Promise<void> {
    if (this.get().inCall || this.#joining) return
    const call = ++this.#call
    this.#joining = true
    const microphone = await this.devices.microphone().catch(() => null)
    if (call !== this.#call) return stopTracks(microphone)
    this.#joining = false
    this.#microphone = microphone
    this.#meter = setInterval(() => this.#updateSpeakers(), LOUDNESS_INTERVAL_MS)
    this.#state.set({ inCall: true, muted: !microphone, noMic: !microphone, speaking: [] })
  }

  leave(): void {
    this.#call++
    this.#joining = false
    if (!this.get().inCall) return
    for (const id of [...this.#connections.keys()]) {
      this.send(id, { kind: 'rtc', type: 'bye' })
      this.#closeConnection(id)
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

  /**
   * Connects to all participants who are in the call now, and disconnects from participants who have left it.
   * `participantIds` contains the session numbers of all participants. `ownSessionId` is the user's session number, or
   * 0 while offline.
   */
  updateParticipants(ownSessionId: number, participantIds: readonly number[]): void {
    // After a reconnection to the room, all participants have new session numbers. Close the connections that belong to
    // the old numbers.
    if (ownSessionId !== this.#me) for (const id of [...this.#connections.keys()]) this.#closeConnection(id)
    this.#me = ownSessionId
    this.#participants = participantIds.filter((id) => id !== ownSessionId)
    if (!this.get().inCall || ownSessionId === 0) return
    for (const [id, line] of [...this.#connections])
      if (this.#participants.includes(id)) line.announced = true
      else if (line.announced) this.#closeConnection(id)
    for (const id of this.#participants) this.#offer(id)
  }

  handleSignal(senderId: number, data: unknown): void {
    const signal = data as CallSignal | null
    if (signal?.kind !== 'rtc') return
    if (signal.type === 'bye') return this.#closeConnection(senderId)
    if (this.get().inCall) this.#run(senderId, () => this.#answer(senderId, signal))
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
      // the other participant has started a new connection, so the previous one no longer works
      this.#closeConnection(from)
      const line = this.#open(from)
      const { connection } = line
      return runUntilClosed(line, async () => {
        await connection.setRemoteDescription({ type: 'offer', sdp: signal.sdp })
        const answer = await connection.createAnswer()
        await connection.setLocalDescription(answer)
        this.send(from, { kind: 'rtc', type: 'answer', sdp: answer.sdp ?? '' })
      })
    }
    const line = this.#connections.get(from)
    if (!line) return
    const { connection } = line
    if (signal.type === 'answer')
      await runUntilClosed(line, () => connection.setRemoteDescription({ type: 'answer', sdp: signal.sdp }))
    else if (signal.type === 'ice')
      await runUntilClosed(line, () => connection.addIceCandidate(signal.candidate))
  }

  #offer(id: number): void {
    if (this.#connections.has(id) || id <= this.#me) return
    const line = this.#open(id)
    const { connection } = line
    this.#run(id, () =>
      runUntilClosed(line, async () => {
        const offer = await connection.createOffer()
        await connection.setLocalDescription(offer)
        if (this.#connections.get(id) === line)
          this.send(id, { kind: 'rtc', type: 'offer', sdp: offer.sdp ?? '' })
      }),
    )
  }

  #open(id: number): ParticipantConnection {
    const connection = this.devices.connection(this.servers)
    let end = () => {}
    const ended = new Promise<void>((done) => (end = done))
    const line: ParticipantConnection = {
      connection,
      voice: null,
      announced: this.#participants.includes(id),
      end,
      ended,
    }
    this.#connections.set(id, line)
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
      if (connection.connectionState !== 'failed' || this.#connections.get(id) !== line) return
      this.#closeConnection(id)
      setTimeout(() => {
        if (this.get().inCall && this.#me !== 0 && this.#participants.includes(id)) this.#offer(id)
      }, RECONNECT_DELAY_MS)
    }
    return line
  }

  #closeConnection(id: number): void {
    const line = this.#connections.get(id)
    if (!line) return
    this.#connections.delete(id)
    line.connection.close()
    line.end()
    line.voice?.end()
  }

  #updateSpeakers(): void {
    const speaking = [...this.#connections].flatMap(([id, { voice }]) =>
      voice && voice.level() > SPEAKING_LOUDNESS ? [id] : [],
    )
    if (String(speaking) !== String(this.get().speaking)) this.#state.set({ speaking })
  }
}

function stopTracks(stream: MediaStream | null): void {
  for (const track of stream?.getTracks() ?? []) track.stop()
}
