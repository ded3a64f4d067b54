// The AI services that the user can choose, the one that is chosen, and whether it is ready for use.
import type { AiKeyState, AiModelInfo, AiProvider, AiServer } from '../../host/contract'
import { velm } from '../core/velm'
import { aiSettings } from './settings'

interface AiPreset {
  id: string
  label: string
  provider: AiProvider
  /** Empty for the provider's own service. */
  base: string
  needsKey: boolean
  /** Where keys are made, or the program's home page. */
  site?: string
  /** The model proposed when the service is chosen. */
  suggest?: string
  note: string
  /** A program on this computer, as long as the user gives it no other address. */
  local?: boolean
}

export const PRESETS: AiPreset[] = [
  {
    id: 'claude',
    label: 'Claude (Anthropic)',
    provider: 'anthropic',
    base: '',
    needsKey: true,
    site: 'https://console.anthropic.com/settings/keys',
    suggest: 'claude-haiku-5-5',
    note: 'Make a key at console.anthropic.com. Anthropic charges for each use.'
  },
  {
    id: 'openai',
    label: 'ChatGPT (OpenAI)',
    provider: 'openai',
    base: '',
    needsKey: true,
    site: 'https://platform.openai.com/api-keys',
    note: 'Make a key at platform.openai.com. OpenAI charges for each use.'
  },
  {
    id: 'gemini',
    label: 'Gemini (Google)',
    provider: 'gemini',
    base: '',
    needsKey: true,
    site: 'https://aistudio.google.com/apikey',
    note: 'Make a key at aistudio.google.com. Google may charge, or limit free use.'
  },
  {
    id: 'openrouter',
    label: 'OpenRouter (many AI models)',
    provider: 'openai',
    base: 'https://openrouter.ai/api/v1',
    needsKey: true,
    site: 'https://openrouter.ai/keys',
    note: 'One key for many AI models, at openrouter.ai.'
  },
  {
    id: 'ollama',
    label: 'Ollama on this computer (free, private)',
    provider: 'openai',
    base: 'http://localhost:11434/v1',
    needsKey: false,
    site: 'https://ollama.com',
    note: 'Free, and nothing leaves this computer. Install Ollama from ollama.com and download a model first.',
    local: true
  },
  {
    id: 'lmstudio',
    label: 'LM Studio on this computer (free, private)',
    provider: 'openai',
    base: 'http://localhost:1234/v1',
    needsKey: false,
    site: 'https://lmstudio.ai',
    note: 'Free, and nothing leaves this computer. Start its local server first.',
    local: true
  },
  {
    id: 'custom',
    label: 'Another service (OpenAI-compatible)',
    provider: 'openai',
    base: '',
    needsKey: true,
    note: 'Type the server address the service gives for its "OpenAI-compatible" interface.'
  }
]

export const presetOf = (id = aiSettings().preset): AiPreset | undefined =>
  PRESETS.find(preset => preset.id === id)

/** Whether the user may give the service an address. */
export const hasOwnAddress = (preset: AiPreset | undefined): boolean =>
  !!preset?.local || preset?.id === 'custom'

export function aiBase(): string {
  const preset = presetOf()
  return (hasOwnAddress(preset) && aiSettings().base.trim()) || (preset?.base ?? '')
}

function hostOf(address: string): string {
  return URL.canParse(address) ? new URL(address).hostname : ''
}

/** Whether what is sent stays on this computer. The address decides, not the service's name. */
export const isLocal = (): boolean => /^(localhost|127(\.\d+){3}|\[::1\])$/.test(hostOf(aiBase()))

/** The service for sentences that say where text goes. */
export function serviceName(): string {
  const preset = presetOf()
  if (!preset) return 'the AI service'
  const isMoved = preset.local && !isLocal()
  // "Ollama on this computer" may run on another one.
  return isMoved || preset.id === 'custom' ? hostOf(aiBase()) || aiBase() : preset.label
}

const NO_SERVICE = 'Choose an AI service first.'
const NO_ADDRESS = 'Type the server address first.'

/** Without an address, the provider's own service would get another one's key. */
const lacksAddress = () => presetOf()?.id === 'custom' && !aiBase()

function server(): AiServer {
  const preset = presetOf()
  if (!preset) throw new Error(NO_SERVICE)
  if (lacksAddress()) throw new Error(NO_ADDRESS)
  return { provider: preset.provider, base: aiBase() }
}

const NO_KEY: AiKeyState = { saved: false, encrypted: false, canEncrypt: true }

let cache: { of: string; state: AiKeyState } | undefined

export async function keyState(force = false): Promise<AiKeyState> {
  if (!presetOf() || lacksAddress()) return NO_KEY
  const { provider, base } = server()
  const of = `${provider}|${base}`
  if (force || cache?.of !== of) cache = { of, state: await velm.aiKeyState(provider, base) }
  return cache.state
}

export function forgetKeyCache(): void {
  cache = undefined
}

/** An empty text removes the key. */
export async function saveKey(text: string): Promise<AiKeyState> {
  const { provider, base } = server()
  await velm.aiKeySet(provider, base, text.trim())
  return keyState(true)
}

/** What has to be done first, as a sentence; "" when the service is ready. */
export async function missing(): Promise<string> {
  const preset = presetOf()
  if (!preset) return NO_SERVICE
  if (!aiSettings().model) return 'Choose a model first.'
  if (lacksAddress()) return NO_ADDRESS
  if (preset.needsKey && !(await keyState()).saved) return 'Save your key first.'
  return ''
}

export const listModels = async (): Promise<AiModelInfo[]> => velm.aiModels(server())

export type ChosenModel = AiServer & { model: string }
export const chosenModel = (): ChosenModel => ({ ...server(), model: aiSettings().model })
