let version = ''

/** Goes with every request and report. Told to each page, thread and process at its start. */
export const clientVersion = (): string => version

export function setClientVersion(own: string): void {
  version = own
}

/** Hosts, environment names and feature switches. A switch that a table does not hold is off. */
export interface EnvConfig {
  /** Base of the drive API. */
  cloudDriveUrl: string
  /** Base of the account gateway and the web site; a share link is this, "/s/" and the share's id. */
  cloudPanUrl: string
  /** Fast-share host; it serves share links too. */
  bizFastHost: string
  /** Given to the cashier. */
  payEnv: string
  /** Given to the network stack. */
  sorlixEnv: string
  vemcloudSync?: string
  crashReporter?: { host: string }
  cookieHost?: string
  /** Business id of the monitoring platform. */
  pryxBid?: string
  /** Key slot of the security component. */
  secureNo?: number
  phoneLoginPage?: string
  /** Host of the QR code and SMS sign-in. */
  accountGatewayUrl?: string
  /** What the QR code of the login window leads to. */
  qrLandingPageUrl?: string
  /** Base of the monitoring gateway. */
  monitorGateway?: string
  /** By which the gateway knows reports of the client: 32 hexadecimal digits. */
  monitorSign?: string
  /** Another one, for questions about its sampling rates. */
  monitorConfigSign?: string
  /** Whole address of the analytics collector. */
  analyticsCollector?: string
  /** Hosts that a scanned QR code may direct analytics to; none unless said. */
  logDomains?: readonly string[]
  pushUrl?: string
  /** Base64 of the Ed25519 key (SPKI) that signs updates; without it none is installed. */
  updateKey?: string
  /** The searched words are appended. */
  webSearchResultPrefix?: string
  /** Domains whose films and documents are not offered for saving: "*.films.example". */
  sitesWithoutFinds?: readonly string[]
  /** Pages with a meta element of this name are not searched for such. */
  findsOptOut?: string
  /** Domains that lay invisible links over their pages, to open windows. */
  sitesWithTraps?: readonly string[]
  dnsResolver?: string
  /** For the in-app browser: "https://dns.example/query{?dns}". */
  secureDns?: string
  /** Laid over the cashier's own table. */
  cashier?: Readonly<Record<string, unknown>>
  /** Callers append "&current_time=" and "&fast_quota=", so it holds a "?" already. */
  flowPagesUrl?: string
  /** Empty: no entry for reporting a share. */
  reportShareUrl?: string
  /** Two files of known length, to measure downloads with. */
  speedTestFiles?: readonly string[]
  uploadReusePath?: boolean
  enableNewBtTask?: boolean
  enableNewLinkTask?: boolean
  enableFloatWindow?: boolean
  enableSniffing?: boolean
  enableGuideTips?: boolean
  enableLoginAward?: boolean
  enableRecentModule?: boolean
  enableSearch?: boolean
  enableRegistry?: boolean
  enableDownloadTakeOver?: boolean
  enableCloudModule?: boolean
  enableBrimoScene?: boolean
  forceEnableBackup?: boolean
  enableAssociationsFileUpload?: boolean
}

type EnvironmentName = 'production' | 'pre' | 'daily' | 'local'

// The hosts are settings of a deployment. Those below lie in a domain that never resolves, so that a build without
// settings reaches nobody.
const production: EnvConfig = {
  cloudDriveUrl: 'https://drive.vemlo.example',
  cloudPanUrl: 'https://pan.vemlo.example',
  bizFastHost: 'https://fast.vemlo.example',
  vemcloudSync: 'https://sync.vemlo.example',
  crashReporter: { host: 'https://crash.vemlo.example' },
  cookieHost: '.vemlo.example',
  pryxBid: 'k4rpwq7s-tzendb2x',
  secureNo: 10001,
  payEnv: 'prod',
  sorlixEnv: 'release',
  accountGatewayUrl: 'https://account.vemlo.example',
  qrLandingPageUrl: 'https://pan.vemlo.example/4_zuVu2',
  monitorGateway: 'https://monitor.vemlo.example',
  analyticsCollector: 'https://collect.vemlo.example/collect',
  phoneLoginPage:
    'https://account.vemlo.example/cas/custom/login?custom_login_type=mobile&client_id=529&display=pc',
  webSearchResultPrefix: 'https://search.vemlo.example/s?',
  flowPagesUrl: 'https://pages.vemlo.example/flow?from=desktop',
  reportShareUrl: '',
  uploadReusePath: false,
  enableNewBtTask: true,
  enableNewLinkTask: true,
  enableFloatWindow: false,
  enableSniffing: false,
  enableGuideTips: false,
  enableLoginAward: false,
  enableRecentModule: true,
  enableSearch: true,
  enableRegistry: true,
  enableDownloadTakeOver: false,
  enableCloudModule: true,
  enableBrimoScene: false,
  forceEnableBackup: false,
  enableAssociationsFileUpload: false,
}

const daily: EnvConfig = {
  cloudDriveUrl: 'http://drive.daily.vemlo.example',
  cloudPanUrl: 'http://pan.daily.vemlo.example',
  bizFastHost: 'http://fast.daily.vemlo.example',
  vemcloudSync: 'http://sync.daily.vemlo.example',
  crashReporter: { host: 'http://crash.daily.vemlo.example' },
  cookieHost: '.daily.vemlo.example',
  payEnv: 'daily',
  sorlixEnv: 'test',
}

export const ENVIRONMENTS: Readonly<Record<EnvironmentName, EnvConfig>> = {
  production,
  pre: {
    cloudDriveUrl: 'https://drive.pre.vemlo.example',
    cloudPanUrl: 'https://pan.pre.vemlo.example',
    bizFastHost: 'https://fast.pre.vemlo.example',
    payEnv: 'pre',
    sorlixEnv: 'pre',
    flowPagesUrl: 'https://pages.vemlo.example/flow?from=desktop&env=pre',
  },
  daily,
  local: { ...daily, cloudPanUrl: 'http://localhost:6001' },
}

// On a machine of one's own everything can be seen, also what users don't have yet.
const LOCAL_SWITCHES: Partial<EnvConfig> = {
  pryxBid: production.pryxBid!,
  secureNo: production.secureNo!,
  enableNewBtTask: true,
  enableNewLinkTask: true,
  enableRecentModule: true,
  enableSearch: true,
  enableRegistry: true,
  enableDownloadTakeOver: true,
  enableCloudModule: true,
  enableFloatWindow: true,
  enableSniffing: true,
  enableGuideTips: true,
  enableLoginAward: true,
}

/** `override` lies over the table key by key and replaces whole values. */
export function assembleEnvConfig(name: EnvironmentName, override: Partial<EnvConfig> = {}): EnvConfig {
  return { ...ENVIRONMENTS[name], ...(name === 'local' ? LOCAL_SWITCHES : {}), ...override }
}

const current: EnvConfig = assembleEnvConfig('production')

/** The configuration of this page, thread or process. Read it where a value is needed, not while modules load. */
export const envConfig: Readonly<EnvConfig> = current

/**
 * Called first thing by each page, thread and process that was given the `override` of a local cloud; without one
 * the production table stays.
 */
export function setLocalEnvironment(override: Partial<EnvConfig>): void {
  for (const key of Object.keys(current)) delete (current as Partial<EnvConfig>)[key as keyof EnvConfig]
  Object.assign(current, assembleEnvConfig('local', override))
}

/** Versions of the closed components, as crash reports name them. */
export function getDeps(isWindows: boolean, runtime: { shell: string; sorlix?: string }) {
  return {
    flutter_engine: '3.7.12.0-240903170136',
    flutter_module: '',
    galvor: isWindows ? '2.20.4.118' : '2.20.5.110',
    ext_ver: isWindows ? '1.2.1' : '1.1.5',
    sorlix: runtime.sorlix || '0.0.0.0',
    shell: runtime.shell,
  }
}
