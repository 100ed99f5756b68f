/*
 * Duplicates the damaged file through the store and opens the copy. The state goes from the offer
 * to working, and then either to done, which renders nothing, or to a failure message.
 */
import { useState } from 'react'
import { isStoreError } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { Button, useT } from '../../design/index.ts'
import { errorMessageOf } from '../../load-and-run.ts'
import { openFile } from '../links/open-file.ts'

/** Offers to save the readable part of a damaged file as a copy. */
export function DamagedFileRecovery({ fileKey }: { fileKey: string }) {
  const t = useT()
  const [state, setState] = useState<'offered' | 'working' | 'done' | { failure: string }>('offered')
  const rescue = async () => {
    setState('working')
    try {
      const copy = await getStoreClient().workspace.duplicateFile(fileKey)
      await openFile(copy.fileKey)
      setState('done')
    } catch (reason) {
      // The code 'corrupt' gets a message of its own without the error's text. Other errors are
      // shown with their reason.
      const nothing = isStoreError(reason) && reason.code === 'corrupt'
      const error = errorMessageOf(reason)
      setState({
        failure: nothing
          ? t('Nothing of it could be recovered')
          : t('Couldn’t duplicate the file: {error}', { error }),
      })
    }
  }
  if (state === 'done') return null
  // Only a failure is an object, the other states are strings. The message replaces the button, so
  // the user can't start a second attempt from here.
  if (typeof state === 'object') {
    return <p role="alert">{state.failure}</p>
  }
  return (
    <>
      <p>{t('Much of it may still be there. A copy gets all that can be read.')}</p>
      <Button variant="primary" loading={state === 'working'} onClick={() => void rescue()}>
        {t('Recover as a copy')}
      </Button>
    </>
  )
}
