import { ComponentSamples } from '../context.tsx'
import { EditorScreen } from './EditorScreen.tsx'
import { HomeScreen } from './HomeScreen.tsx'
import { ReferenceOverlay } from './ReferenceOverlay.tsx'
import './screens.css'

/** Examples of whole screens, built only from components of the design system. Their controls do nothing. */
export const ScreensSection = () => (
  <>
    <h1>Screens (1512 × 945)</h1>
    <ComponentSamples name="Editor">
      <ReferenceOverlay screen="editor">
        <EditorScreen />
      </ReferenceOverlay>
    </ComponentSamples>
    <ComponentSamples name="Home">
      <ReferenceOverlay screen="home">
        <HomeScreen />
      </ReferenceOverlay>
    </ComponentSamples>
  </>
)
