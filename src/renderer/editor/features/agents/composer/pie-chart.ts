/** Returns the SVG path of a pie chart for a percentage, in a box of 16 by 16. */
export function pieChartPath(percent: number): string {
  if (percent >= 100) return 'M8 3a5 5 0 1 1 0 10a5 5 0 1 1 0 -10Z'
  const angle = (Math.max(0, percent) / 100) * 2 * Math.PI
  const x = (8 + 5 * Math.sin(angle)).toFixed(2)
  const y = (8 - 5 * Math.cos(angle)).toFixed(2)
  return `M8 8V3A5 5 0 ${angle > Math.PI ? 1 : 0} 1 ${x} ${y}Z`
}
