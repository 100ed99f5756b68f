/** Ends what was started, the last first. One that fails is logged; the rest go on. Leaves the list empty. */
export function endAll(ends: (() => void)[]): void {
  for (const end of ends.splice(0).reverse()) {
    try {
      end()
    } catch (error) {
      console.error('editor: a part failed to stop', error)
    }
  }
}
