/*
 * Plays videos and GIFs in the panel and lets the user choose the still frame of a GIF. Both
 * previews load their bytes by hash through `useMediaFile`, which owns the blob URL and revokes
 * it. The video element drives its preview's state through its events. The GIF preview switches
 * between an `<img>`, which the browser animates, and a canvas with one decoded frame; a chosen
 * frame goes to the parent through `onCover`.
 */
import { useEffect, useRef, useState } from 'react'
import { detectVideoType } from '../../../../shared/media/detect-file-type.ts'
import { Banner, IconButton, Slider, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { type GifFrames, openGifFrames } from '../../images/import-media.ts'
import './paints.css'
import { readDeviceValue, writeDeviceValue } from '../../../device-storage.ts'

const VIDEO_MP4 = 'video/mp4'

/** Formats a time in minutes and seconds, for example "0:07" or "12:30". */
export const formatMediaTime = (seconds: number): string =>
  `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`

/**
 * Loads a video or GIF. Returns its bytes and a blob URL, which is valid until the component unmounts or shows another
 * file.
 */
function useMediaFile(hash: string, detectMimeType: (bytes: Uint8Array) => string) {
  const { images } = useEditor()
  const [medium, setMedium] = useState<{ url: string; bytes: Uint8Array } | null>(null)
  // Callers pass a new function on each render. Keeping it in a ref lets the effect use the latest
  // one without depending on it, which would load the file again every time.
  const type = useRef(detectMimeType)
  type.current = detectMimeType
  useEffect(() => {
    let url = ''
    let alive = true
    void images.bytes(hash).then((bytes) => {
      // If the hash changed while the bytes were loading, the late result is dropped before a URL
      // is created that no cleanup would revoke. Without bytes, `medium` stays null and the play
      // button stays disabled.
      if (!alive || !bytes) return
      url = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: type.current(bytes) }))
      setMedium({ url, bytes })
    })
    return () => {
      alive = false
      // The browser keeps a blob in memory for as long as its URL exists.
      if (url) URL.revokeObjectURL(url)
      // Clears the former file, so that its revoked URL isn't shown while the next one loads.
      setMedium(null)
    }
  }, [images, hash])
  return medium
}

export function VideoPreview({ hash }: { hash: string }) {
  const t = useT()
  // Bytes of an unrecognized type are treated as MP4.
  const medium = useMediaFile(hash, (bytes) => detectVideoType(bytes) ?? VIDEO_MP4)
  const video = useRef<HTMLVideoElement>(null)
  // Changes only through the element's own events, so the button also stays right when the video
  // reaches its end or refuses to play.
  const [playing, setPlaying] = useState(false)
  const [time, setTime] = useState(0)
  const [duration, setDuration] = useState(0)
  return (
    <div className="playback">
      <video
        ref={video}
        src={medium?.url}
        muted
        playsInline
        preload="auto"
        onPlay={() => setPlaying(true)}
        onPause={() => setPlaying(false)}
        onTimeUpdate={(event) => setTime(event.currentTarget.currentTime)}
        onDurationChange={(event) => {
          const length = event.currentTarget.duration
          // The duration is NaN without media and can be Infinity for a stream. Both become 0
          // here, and the slider then uses 1 as its maximum.
          setDuration(Number.isFinite(length) ? length : 0)
        }}
      />
      <div className="playback-bar">
        <IconButton
          icon={playing ? '24.pause' : '24.play'}
          label={playing ? t('Pause') : t('Play')}
          disabled={!medium}
          onClick={() => {
            if (playing) video.current?.pause()
            else video.current?.play().catch(() => {})
          }}
        />
        <Slider
          label={t('Scrub video')}
          min={0}
          max={duration || 1}
          step={0.01}
          value={time}
          onChange={(at) => {
            if (video.current) video.current.currentTime = at
            // Moves the slider right away instead of waiting for the next `timeupdate` event.
            setTime(at)
          }}
        />
        <output>
          {formatMediaTime(time)} / {formatMediaTime(Math.round(duration))}
        </output>
      </div>
    </div>
  )
}

const GIF_HINT_KEY = 'mirelo.gifHintSeen'
const isGifHintSeen = (): boolean => readDeviceValue(GIF_HINT_KEY) !== null

interface GifPreviewProps {
  hash: string
  /** Index of the frame that represents the GIF where it doesn't play. */
  frame: number
  onCover: (frame: number, still: Blob) => void
}

export function GifPreview({ hash, frame, onCover }: GifPreviewProps) {
  const t = useT()
  const medium = useMediaFile(hash, () => 'image/gif')
  const [frames, setFrames] = useState<GifFrames | null>(null)
  const [shown, setShown] = useState(frame)
  const [playing, setPlaying] = useState(false)
  const [hint, setHint] = useState(() => !isGifHintSeen())
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    if (!medium) return
    let alive = true
    // Kept beside the state so that the cleanup can close the frames that this run of the effect
    // opened.
    let found: GifFrames | null = null
    void openGifFrames(medium.bytes).then((decoded) => {
      found = decoded
      // When decoding ends after the cleanup, `found` was still null there, so the frames have to
      // be closed here.
      if (alive) setFrames(decoded)
      else decoded?.close()
    })
    return () => {
      alive = false
      setFrames(null)
      found?.close()
    }
  }, [medium])
  // Until the frames are decoded, the `<img>` is shown even though nothing is set to play.
  const still = frames !== null && !playing
  useEffect(() => {
    if (!frames || playing) return
    let alive = true
    void frames.frame(shown).then((decoded) => {
      const target = canvas.current
      // While the user scrubs, an earlier frame can arrive after a later one was requested.
      // `alive` is false for it by then, so it isn't drawn.
      if (decoded && alive && target) {
        target.width = decoded.bitmap.width
        target.height = decoded.bitmap.height
        target.getContext('2d')?.drawImage(decoded.bitmap, 0, 0)
      }
      // The bitmap is released whether or not it was drawn, because it holds the decoded pixels in
      // memory.
      decoded?.bitmap.close()
    })
    return () => {
      alive = false
    }
  }, [frames, playing, shown])
  // Decodes the frame again and draws it on a canvas of its own, because the visible one may still
  // show another frame at this moment.
  const chooseCoverFrame = async (at: number) => {
    const decoded = await frames?.frame(at)
    if (!decoded) return
    const { width, height } = decoded.bitmap
    const picture = new OffscreenCanvas(width, height)
    picture.getContext('2d')?.drawImage(decoded.bitmap, 0, 0)
    decoded.bitmap.close()
    onCover(at, await picture.convertToBlob({ type: 'image/png' }))
  }
  return (
    <div className="playback">
      {still ? <canvas ref={canvas} /> : medium && <img src={medium.url} alt="" />}
      <div className="playback-bar">
        <IconButton
          icon={playing ? '24.stop' : '24.play'}
          label={playing ? t('Stop') : t('Play')}
          disabled={!medium}
          onClick={() => setPlaying(!playing)}
        />
        <Slider
          label={t('GIF frame')}
          min={0}
          max={Math.max(1, (frames?.count ?? 1) - 1)}
          step={1}
          value={shown}
          disabled={playing || !frames}
          onChange={(at, info) => {
            setShown(at)
            // Making a cover means encoding a PNG, so it happens only at the end of a scrub and
            // only if the frame differs from the current cover.
            if (info.final && at !== frame) void chooseCoverFrame(at)
          }}
        />
      </div>
      {hint && (
        <Banner
          onDismiss={() => {
            setHint(false)
            // Any stored value counts as seen, so the hint stays away the next time a GIF is
            // opened on this device.
            writeDeviceValue(GIF_HINT_KEY, '1')
          }}
        >
          <b>{t('GIFs in prototypes')}</b> {t('Choose which frame is displayed')}
        </Banner>
      )}
    </div>
  )
}
