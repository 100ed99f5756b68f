/*
 * Draws raw pixels from the `thumbs` store onto a canvas and redraws when that store reports a
 * change for the node.
 */
import { useCallback, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { Icon, type IconName } from '../../design/index.ts'
import type { LayerThumbnails } from './layer-thumbnails.ts'

interface LayerThumbProps {
  thumbs: LayerThumbnails
  node: string
  icon: IconName
}

/** Shows a layer's thumbnail in the list of layers, or its icon as long as there is no thumbnail. */
export function LayerThumb({ thumbs, node, icon }: LayerThumbProps) {
  // A new function on each render would make `useSyncExternalStore` subscribe again.
  const subscribe = useCallback((listener: () => void) => thumbs.subscribe(node, listener), [thumbs, node])
  const pixels = useSyncExternalStore(subscribe, () => thumbs.get(node))
  const canvas = useRef<HTMLCanvasElement>(null)
  // Runs before the browser paints, so a new canvas isn't first shown blank.
  useLayoutEffect(() => {
    if (!pixels) return
    const { width, height } = pixels
    canvas.current?.getContext('2d')?.putImageData(new ImageData(pixels.pixels, width, height), 0, 0)
  }, [pixels])
  if (!pixels) return <Icon name={icon} />
  const { width, height } = pixels
  // A thumbnail 64 pixels wide is shown 32 px wide.
  return (
    <canvas ref={canvas} width={width} height={height} style={{ width: width / 2, height: height / 2 }} />
  )
}
