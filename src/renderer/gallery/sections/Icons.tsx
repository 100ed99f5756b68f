/*
 * Draws each icon of ICON_NAMES once per tone and then a set of agent logos, each in its own
 * labelled cell.
 */
import { AgentLogo, ICON_NAMES, Icon } from '../../design/index.ts'
import { ComponentSamples, SampleCell } from '../context.tsx'

/**
 * A tone completes a CSS variable name, as in --vuzir-color-icon, and also ends the cell id.
 * Without it there, the two cells of one icon would share an id.
 */
const TONES = ['icon', 'icon-secondary'] as const
/**
 * Each id selects the logo and doubles as its label.
 */
const AGENTS = ['claude-code', 'codex', 'gemini', 'antigravity', 'cursor-agent']

export const IconsSection = () => (
  <>
    <h1>Icons ({ICON_NAMES.length})</h1>
    {TONES.map((tone) => (
      <ComponentSamples key={tone} name={`Icons in --vuzir-color-${tone}`}>
        <div className="gallery-icons" style={{ color: `var(--vuzir-color-${tone})` }}>
          {ICON_NAMES.map((name) => (
            <SampleCell key={name} id={`Icon/${name}/${tone}`} label={name}>
              <Icon name={name} />
            </SampleCell>
          ))}
        </div>
      </ComponentSamples>
    ))}
    <ComponentSamples name="Agent logos">
      <div className="gallery-icons">
        {AGENTS.map((id) => (
          <SampleCell key={id} id={`AgentLogo/${id}`}>
            <AgentLogo id={id} size={24} label={id} />
          </SampleCell>
        ))}
      </div>
    </ComponentSamples>
  </>
)
