import { useEffect, useState } from 'react'
import { artOf, DEVICE_FRAMES, type DeviceFrameManifest } from '../../../shared/prototype/device-ui/art.ts'

/** The devices' pictures lie beside the pages. Without their list prototypes play on bare screens. */

let frames: DeviceFrameManifest | null = null
let loading: Promise<void> | null = null

const load = () =>
  (loading ??= fetch(new URL(`${DEVICE_FRAMES}/manifest.json`, document.baseURI))
    .then(async (answer) => {
      if (answer.ok) frames = (await answer.json()) as DeviceFrameManifest
    })
    .catch(() => {
      // the next player asks again
      loading = null
    }))

export const frameOf = (presetIdentifier: string | null | undefined) =>
  artOf(frames, presetIdentifier, document.baseURI)

/** A preset's picture, once it is known. */
export function useFrame(presetIdentifier: string | null | undefined) {
  const [, loaded] = useState(frames !== null)
  useEffect(() => {
    let gone = false
    void load().then(() => gone || loaded(true))
    return () => {
      gone = true
    }
  }, [])
  return frameOf(presetIdentifier)
}
