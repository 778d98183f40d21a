/**
 * Where every outside service is reached. Each address is a setting: an environment variable of
 * the process, with a default on a reserved name. Pages have no environment; the document that
 * serves them carries the settings that differ from the defaults (see `serviceAddressesTag`).
 *
 * No address here ends in a slash.
 */

/** The settings by address, with the value that holds when the variable is not set. */
export const SERVICE_ADDRESS_SETTINGS = {
  /** The cloud service: document API, sign-in, account, AI gateway, hosted viewer sessions. */
  cloudApi: { variable: "TESSARY_CLOUD_API_URL", fallback: "https://api.tavri.example" },
  /** The cloud service's billing dashboard in the browser: payments and pricing pages. */
  cloudDashboard: {
    variable: "TESSARY_CLOUD_DASHBOARD_URL",
    fallback: "https://dashboard.tavri.example",
  },
  /** The product's web site: terms and privacy policy. */
  website: { variable: "TESSARY_WEBSITE_URL", fallback: "https://www.tessary.example" },
  /** Serves the PDF viewer's script and its files to pages. */
  pagewellCdn: { variable: "TESSARY_PAGEWELL_CDN_URL", fallback: "https://cdn.pagewell.example" },
  /** Serves the DOCX engine's module and its files to pages. */
  inkwrightCdn: {
    variable: "TESSARY_INKWRIGHT_CDN_URL",
    fallback: "https://cdn.inkwright.example",
  },
  /** Takes the PDF viewer's own telemetry. */
  sdkTelemetry: {
    variable: "TESSARY_SDK_TELEMETRY_URL",
    fallback: "https://telemetry.pagewell.example",
  },
  /** Serves the DOCX engine's package for the script runtime. */
  runtimeDownloads: {
    variable: "TESSARY_RUNTIME_DOWNLOADS_URL",
    fallback: "https://downloads.inkwright.example",
  },
  /** Serves the app's updates. */
  updateFeed: { variable: "TESSARY_UPDATE_FEED_URL", fallback: "https://updates.tessary.example" },
  /** Takes the traces of shared chats. Empty: none are sent. */
  traceRelay: {
    variable: "TESSARY_TRACE_RELAY_URL",
    fallback: "https://traces.tessary.example",
    mayBeEmpty: true,
  },
  /** Takes crash reports: the project's key URL. Empty: none are sent. */
  crashReports: {
    variable: "TESSARY_CRASH_REPORTS_DSN",
    fallback: "https://00000000000000000000000000000000@crashes.tessary.example/1",
    mayBeEmpty: true,
  },
  /** Grades whether a citation supports its claim. */
  judge: { variable: "TESSARY_JUDGE_URL", fallback: "https://api.zaduvodo.example" },
  /** The person's own model server, while none is saved. */
  ollama: { variable: "TESSARY_OLLAMA_URL", fallback: "http://localhost:11434" },
} as const satisfies Record<string, { variable: string; fallback: string; mayBeEmpty?: true }>;

export type ServiceName = keyof typeof SERVICE_ADDRESS_SETTINGS;
export type ServiceAddresses = Readonly<Record<ServiceName, string>>;
type Settings = Readonly<Record<string, string | undefined>>;

const SERVICE_NAMES = Object.keys(SERVICE_ADDRESS_SETTINGS) as ServiceName[];
const TAG_NAME = "service-addresses";

/** Resolves every address from the given settings. Throws when a setting is not a web address. */
export function resolveServiceAddresses(settings: Settings): ServiceAddresses {
  const addresses = SERVICE_NAMES.map((name) => [name, addressOf(name, settings)]);
  return Object.freeze(Object.fromEntries(addresses));
}

function addressOf(name: ServiceName, settings: Settings): string {
  const { variable, fallback, ...rules } = SERVICE_ADDRESS_SETTINGS[name];
  const value = settings[variable]?.trim();
  if (value === undefined) return fallback;
  if (value === "") return "mayBeEmpty" in rules ? "" : fallback;
  if (!/^https?:$/.test(URL.parse(value)?.protocol ?? "")) {
    throw new Error(`${variable} must be an http or https address, got "${value}"`);
  }
  return value.replace(/(?<!\/)\/+$/, "");
}

/** The element that hands the settings to a page: empty when all defaults hold. */
export function serviceAddressesTag(settings: Settings): string {
  const changed = SERVICE_NAMES.map((name) => SERVICE_ADDRESS_SETTINGS[name].variable).filter(
    (variable) => settings[variable] !== undefined,
  );
  if (changed.length === 0) return "";
  const content = JSON.stringify(Object.fromEntries(changed.map((name) => [name, settings[name]])));
  return `<meta name="${TAG_NAME}" content="${content.replaceAll("&", "&amp;").replaceAll('"', "&quot;")}">`;
}

function settingsHere(): Settings {
  if (typeof document === "undefined") return globalThis.process?.env ?? {};
  const tag = document.querySelector<HTMLMetaElement>(`meta[name="${TAG_NAME}"]`);
  return tag ? JSON.parse(tag.content) : {};
}

// A wrong setting fails at the start, and not when its service is first needed.
resolveServiceAddresses(settingsHere());

/**
 * The addresses that hold in this process or page now. Read them at each use: the services of this
 * machine can move while the app runs.
 */
export const SERVICE_ADDRESSES: ServiceAddresses = Object.defineProperties(
  {} as ServiceAddresses,
  Object.fromEntries(
    SERVICE_NAMES.map((name) => [
      name,
      { enumerable: true, get: () => addressOf(name, settingsHere()) },
    ]),
  ),
);

/** The pinned release of the DOCX engine for pages: its folder, and its module in that folder. */
export const INKWRIGHT_RELEASE = {
  base: `${SERVICE_ADDRESSES.inkwrightCdn}/2026/1/`,
  moduleFile: "inkwright.js",
};
