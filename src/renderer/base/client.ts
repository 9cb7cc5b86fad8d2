import type { AssistantClient, IpcResult } from "../../shared/channels/index.ts";

/** Sent once a second; the main process tells from it whether the page still runs. */
export interface RendererHeartbeat {
  /** 1 for the first beat of a page load. */
  seq: number;
  /** By how much the beat came later than planned. */
  rendererLagMs: number;
  visibilityState: string;
}

export interface MigrationProgress {
  phase: string;
  done: number;
  total: number;
}

/** What the frame of the page asks for where the main process offers it; without a member its feature rests. */
interface FrameMembers {
  getLocale(): Promise<IpcResult<{ locale: string }>>;
  setLocale(locale: string): Promise<unknown>;
  getAppVersion(): Promise<{ version?: string }>;
  getAppIconUrl(): Promise<unknown>;
  sendRendererHeartbeat(beat: RendererHeartbeat): void;
  onMigrationProgress(listener: (progress: MigrationProgress) => void): () => void;
}

/** A member that the channel table has is typed by the table; the others may be missing. */
export type PageClient = AssistantClient & Partial<Omit<FrameMembers, keyof AssistantClient>>;

declare global {
  var assistantClient: AssistantClient;
}

/** The page's only way into the main process. */
export const client: PageClient = globalThis.assistantClient;
