/*
 * Stacks five settings sections in a fixed order and passes them no props, so the tab holds no
 * state itself.
 */
import { DraftLibraries } from './DraftLibraries.tsx'
import { OfflineCache } from './OfflineCache.tsx'
import { ProfileSection } from './ProfileSection.tsx'
import { UploadedFonts } from './UploadedFonts.tsx'
import { VuzirConnection } from './VuzirConnection.tsx'

export function AccountTab() {
  return (
    <>
      <ProfileSection />
      <DraftLibraries />
      <UploadedFonts />
      <OfflineCache />
      <VuzirConnection />
    </>
  )
}
