/** One notice of the system's own. The system may have them turned off: then it closes unseen. */
export function showNotice(title: string, body: string, end: (pick: string | null) => void) {
  const notice = new Notification(title, { body })
  let isOver = false
  const once = (pick: string | null) => {
    if (isOver) return
    isOver = true
    end(pick)
  }
  notice.addEventListener('click', () => {
    once('notice')
    notice.close()
  })
  for (const type of ['close', 'error']) notice.addEventListener(type, () => once(null))
}
