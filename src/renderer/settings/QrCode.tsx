import { useMemo } from 'react'
import { encode } from 'uqr'
import { useT } from '../design/index.ts'

/** Width of the empty margin that scanners need around the code. In modules, the small squares of the code. */
const MARGIN_MODULES = 4

export function QrCode({ value }: { value: string }) {
  const t = useT()
  const { side, path } = useMemo(() => {
    const { data } = encode(value, { ecc: 'M', border: 0 })
    const dark = data.flatMap((row, r) =>
      row.flatMap((isDark, c) => (isDark ? [`M${c + MARGIN_MODULES} ${r + MARGIN_MODULES}h1v1h-1z`] : [])),
    )
    return { side: data.length + 2 * MARGIN_MODULES, path: dark.join('') }
  }, [value])
  return (
    <svg
      role="img"
      aria-label={t('QR code for your authenticator app')}
      className="settings-qr"
      viewBox={`0 0 ${side} ${side}`}
      shapeRendering="crispEdges"
      data-two-factor-qr=""
    >
      <path d={path} />
    </svg>
  )
}
