// What turns a web browser into a plain host for our pages: its switches and its profile's preferences.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fieldsOf, isRecord, type PlainRecord, parseJson } from '../../shared/plain.ts';
import { firstPlaces } from './first-places.ts';

export interface BrowserSetup {
  program: string;
  /** The name by which the window manager groups our windows. */
  name: string;
  folder: string;
  /** host:port of the page server, the only address the browser may talk to. */
  proxy: string;
  /** "backstage" is the second browser, without a screen, for pages that nobody sees. */
  kind: 'screen' | 'headless' | 'backstage';
  devToolsPort: boolean;
  env: NodeJS.ProcessEnv;
}

const FEATURES_OFF = [
  'AutofillServerCommunication',
  'BackForwardCache',
  'LensOverlay',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'OverscrollHistoryNavigation',
  // A new frame for every document, and a process kept ready for a next tab: both only delay a window's one page.
  'RenderDocument',
  'SpareRendererForSitePerProcess',
  'TouchpadOverscrollHistoryNavigation',
  'Translate',
];

export const QUIET = [
  '--no-first-run',
  '--no-default-browser-check',
  '--no-pings',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-update',
  '--disable-component-extensions-with-background-pages',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  // The browser keeps no passwords or cookies for us, so it has no reason to ask for the user's key ring.
  '--password-store=basic',
  '--use-mock-keychain',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  `--disable-features=${FEATURES_OFF.join(',')}`,
];

const HEADLESS = ['--headless', '--screen-info={1920x1080}'];
const BY_KIND = {
  screen: [],
  headless: HEADLESS,
  backstage: [
    ...HEADLESS,
    '--autoplay-policy=no-user-gesture-required',
    '--disable-3d-apis',
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
  ],
};

const PREFERENCES = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  browser: { enable_spellchecking: false, custom_chrome_frame: false },
  credentials_enable_autosignin: false,
  credentials_enable_service: false,
  history: { saving_disabled: true },
  profile: { exit_type: 'Normal', password_manager_leak_detection: false },
  safebrowsing: { enabled: false },
  search: { suggest_enabled: false },
  signin: { allowed: false, allowed_on_next_startup: false },
  translate: { enabled: false },
  webrtc: { ip_handling_policy: 'disable_non_proxied_udp' },
};

/** The switches of every start, also of the short one that opens one more window. */
export function commonSwitches(
  { folder, env }: Pick<BrowserSetup, 'folder' | 'env'>,
  isRoot = process.getuid?.() === 0,
): string[] {
  return [
    `--user-data-dir=${folder}`,
    // The browser refuses to run its sandbox as root; the second switch hides the bar that says so.
    ...(isRoot ? ['--no-sandbox', '--test-type'] : []),
    // Wayland lets no program place its windows.
    ...(process.platform === 'linux' && env.DISPLAY && env.WAYLAND_DISPLAY ? ['--ozone-platform=x11'] : []),
  ];
}

export function startSwitches(setup: BrowserSetup): string[] {
  return [
    ...commonSwitches(setup),
    ...QUIET,
    ...BY_KIND[setup.kind],
    `--class=${setup.name}`,
    `--proxy-server=${setup.proxy}`,
    '--proxy-bypass-list=<-loopback>',
    // Started like this, the browser lives exactly as long as the pipe, with or without windows.
    '--no-startup-window',
    '--remote-debugging-pipe',
    ...(setup.devToolsPort ? ['--remote-debugging-port=0'] : []),
  ];
}

export function writePreferences(folder: string): void {
  const file = path.join(folder, 'Default', 'Preferences');
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  const kept = fieldsOf(parseJson(readFileSync(file, { encoding: 'utf8', flag: 'a+' })));
  const places = { browser: { app_window_placement: firstPlaces(fieldsOf(kept.browser).app_window_placement) } };
  writeFileSync(file, JSON.stringify(merged(merged(kept, PREFERENCES), places)));
}

function merged(kept: PlainRecord, ours: PlainRecord): PlainRecord {
  const entries = Object.entries(ours).map(([key, value]) => [
    key,
    isRecord(value) ? merged(fieldsOf(kept[key]), value) : value,
  ]);
  return { ...kept, ...Object.fromEntries(entries) };
}
