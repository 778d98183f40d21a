import type { AppInfo } from "@kyr/desktop-protocol/results.ts";

const OS_NAMES: Readonly<Record<string, string>> = {
  darwin: "macOS",
  win32: "Windows",
  linux: "Linux",
};

/** Whether this is an installed build or a development run. */
export function describeBuild({ packaged }: AppInfo): string {
  return packaged ? "Packaged build" : "Development build";
}

/** The operating system and the processor. */
export function describeSystem({ platform, osVersion, arch }: AppInfo): string {
  return `${OS_NAMES[platform] ?? platform} ${osVersion} — ${platform} ${arch}`;
}

/** The versions of the shell, its browser and its script runtime. */
export function describeRuntime({
  shellVersion,
  chromiumVersion,
  runtimeVersion,
}: AppInfo): string {
  return `Tessary shell ${shellVersion}, Chromium ${chromiumVersion}, Node.js ${runtimeVersion}`;
}

/** The four lines that the person pastes into a report. */
export function describeAppInfo(info: AppInfo): string {
  return [
    `${info.name} ${info.version} (${describeBuild(info).toLowerCase()})`,
    `System: ${describeSystem(info)}`,
    `Runtime: ${describeRuntime(info)}`,
    `Data folder: ${info.harnessHome}`,
  ].join("\n");
}
