/*
 * Renders no elements itself, but passes the engine one entry per post with insets and a colour.
 * The posts are narrowed to the open one if there is one, and in automatic mode each post's tone
 * is measured from its image.
 */
import { useEffect, useMemo } from 'react'
import { appColor, useTheme } from '../../../../design/index.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import { type BoardPost, useSocialBoard } from '../../../social/board.ts'
import { useFocusedPostId } from '../../../social/board-camera.ts'
import { SAFE_COLORS, safeAreaAppearance } from '../toolbar/safe-area-appearance.ts'
import { safeAreaBandsOf, useContrastingBandTones } from './band-colors.ts'

/**
 * One shared array, so that hiding the marks or using a fixed colour doesn't hand the hooks a new
 * dependency on each render.
 */
const NONE: readonly BoardPost[] = []

/**
 * Marks the areas of each post that social media platforms cover with their own controls. The engine draws the marks.
 */
export function SafeAreaOverlay() {
  const ed = useEditor()
  const { posts } = useSocialBoard()
  const focus = useFocusedPostId()
  const shown = useUi((ui) => ui.socialSafeAreas !== false)
  const { opacity, color } = safeAreaAppearance({ safeAreaLook: useUi((ui) => ui.safeAreaLook) })
  const theme = useTheme().resolved
  const rows = useMemo(
    () => (shown ? (focus ? posts.filter(({ id }) => id === focus) : posts) : NONE),
    [posts, focus, shown],
  )
  const isAuto = color === 'auto'
  const tones = useContrastingBandTones(ed, isAuto ? rows : NONE)
  useEffect(() => {
    if (ed.engine.destroyed) return
    // Two hex digits are required after the colour: an opacity of 0.05 gives 13, which is "d" and
    // is padded to "0d".
    const alpha = Math.round(opacity * 255)
      .toString(16)
      .padStart(2, '0')
    ed.engine.setSafeAreas(
      rows.map((row) => {
        // Until a post's tone has been measured, it is marked in red.
        const tone = isAuto ? (tones.get(row.id) ?? 'red') : color
        const { token } = SAFE_COLORS.find(({ id }) => id === tone) ?? SAFE_COLORS[0]
        const hex = appColor[token][theme === 'dark' ? 1 : 0]
        return { id: row.id, insets: safeAreaBandsOf(row), color: `${hex}${alpha}` }
      }),
    )
  }, [ed, rows, tones, isAuto, color, opacity, theme])
  // Kept apart from the effect above, so that the marks are cleared on unmounting or a change of
  // editor, not before each update.
  useEffect(
    () => () => {
      if (!ed.engine.destroyed) ed.engine.setSafeAreas([])
    },
    [ed],
  )
  return null
}
