/**
 * Shows a notification of the operating system. If the user clicks it, `onClickOrClose` is called with "notice". If it
 * is closed or can't be shown, `onClickOrClose` is called with null.
 */
export function showNotification(title: string, body: string, onClickOrClose: (pick: string | null) => void) {
  const notice = new Notification(title, { body })
  let isOver = false
  const once = (pick: string | null) => {
    if (isOver) return
    isOver = true
    onClickOrClose(pick)
  }
  notice.addEventListener('click', () => {
    once('notice')
    notice.close()
  })
  for (const type of ['close', 'error']) notice.addEventListener(type, () => once(null))
}
