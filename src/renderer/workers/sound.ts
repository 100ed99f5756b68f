/** Worker that generates sounds. Two minutes of music take seconds, which would block the page. */
import { encodeWav, RecipeError, renderSound } from '../../shared/sound/index.ts'
import type { SoundReply, SoundRequest } from '../sound/generate-sound.ts'

const post = self.postMessage.bind(self) as (reply: SoundReply, transfer?: Transferable[]) => void

self.onmessage = ({ data: { id, recipe } }: MessageEvent<SoundRequest>) => {
  try {
    const sound = renderSound(recipe)
    const wav = encodeWav(sound.pcm)
    post({ id, sound: { ...sound, wav } }, [wav.buffer, ...sound.pcm.channels.map(({ buffer }) => buffer)])
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error)
    post({ id, error: message, refused: error instanceof RecipeError })
  }
}
