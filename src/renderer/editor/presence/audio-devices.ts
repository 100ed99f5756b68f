import type { AudioDevices } from './audio-call.ts'

/** Number of audio samples in each frequency analysis, from which the loudness of a voice is calculated. */
const FFT_SIZE = 256

/** Returns the browser's real microphone, connections and speakers for an audio call. */
export function createBrowserAudioDevices(): AudioDevices {
  let context: AudioContext | null = null

  function createLoudnessMeter(stream: MediaStream): () => number {
    try {
      context ??= new AudioContext()
      const analyser = context.createAnalyser()
      analyser.fftSize = FFT_SIZE
      context.createMediaStreamSource(stream).connect(analyser)
      const bins = new Uint8Array(analyser.frequencyBinCount)
      return () => {
        analyser.getByteFrequencyData(bins)
        return bins.reduce((sum, bin) => sum + bin, 0) / bins.length
      }
    } catch {
      return () => 0
    }
  }

  return {
    microphone: () =>
      navigator.mediaDevices.getUserMedia({
        audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true },
      }),
    connection: (iceServers) => new RTCPeerConnection({ iceServers }),
    play(stream) {
      const player = new Audio()
      player.srcObject = stream
      player.play().catch(() => {})
      return {
        level: createLoudnessMeter(stream),
        end() {
          player.srcObject = null
        },
      }
    },
    close() {
      context?.close().catch(() => {})
      context = null
    },
  }
}
