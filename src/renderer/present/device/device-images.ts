import { useEffect, useState } from 'react'
import {
  DEVICE_IMAGES_FOLDER,
  type DeviceFrameManifest,
  findDeviceImage,
} from '../../../shared/prototype/device-ui/device-images.ts'

/**
 * Loads the images of devices, which are stored next to the application's pages. If their list can't be loaded,
 * prototypes are shown without a device around them.
 */

let frames: DeviceFrameManifest | null = null
let loading: Promise<void> | null = null

const loadDeviceImages = () =>
  (loading ??= fetch(new URL(`${DEVICE_IMAGES_FOLDER}/manifest.json`, document.baseURI))
    .then(async (answer) => {
      if (answer.ok) frames = (await answer.json()) as DeviceFrameManifest
    })
    .catch(() => {
      // after a failure, the next player loads the list again
      loading = null
    }))

export const deviceImageOf = (presetIdentifier: string | null | undefined) =>
  findDeviceImage(frames, presetIdentifier, document.baseURI)

/**
 * Returns the image of a device. Returns null until the list of images has been loaded, and then renders the component
 * again.
 */
export function useDeviceImage(presetIdentifier: string | null | undefined) {
  const [, loaded] = useState(frames !== null)
  useEffect(() => {
    let gone = false
    void loadDeviceImages().then(() => gone || loaded(true))
    return () => {
      gone = true
    }
  }, [])
  return deviceImageOf(presetIdentifier)
}
