/**
 * What the configuration needs from the desktop shell. Tool servers and script hosts run the same code
 * without a shell: they get the same answers from environment variables.
 */
export type BaseFolder = "userData" | "home" | "documents";

export interface HostFacts {
  folder(name: BaseFolder): string;
  appVersion: string;
  isPackaged: boolean;
  /** The folder that an installed build keeps its resources in. */
  resourcesDir?: string;
}

let host: HostFacts | undefined;

export function setHostFacts(facts: HostFacts | undefined): void {
  host = facts;
}

export function hostFacts(): HostFacts | undefined {
  return host;
}
