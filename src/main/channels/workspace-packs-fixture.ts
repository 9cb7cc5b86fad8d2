import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { buffer } from "node:stream/consumers";
import { ZipFile } from "yazl";
import type { PackProgress } from "../../shared/channels/index.ts";
import { createSigningKeys } from "../base/index.ts";
import { type CharacterWorlds, openCharacterWorlds } from "../character-worlds/index.ts";
import { readLearnedConventions, writeLearnedConventions } from "../memory/index.ts";
import { AUTOMATIONS_ENTRY, readAutomationEntry } from "../schedules/index.ts";
import type { ServiceResult } from "../service/index.ts";
import { compareSemver } from "../skills/index.ts";
import type { AppNeighbours } from "../workspace/index.ts";
import { characterPackSection } from "./character-pack.ts";
import {
  registerWorkspaceAppHandlers,
  registerWorkspaceExportHandlers,
  registerWorkspaceImportHandlers,
} from "./workspace-packs.ts";
import { removeWorkspace } from "./workspaces.ts";
import { ChannelBench } from "./workspaces-fixture.ts";

export const PUBLISHER = createSigningKeys();

const newScene = () => ({
  /** By id, whether it is enabled. The registry has every skill but "missing". */
  skills: new Map<string, boolean>(),
  ownSkills: [] as { id: string; dir: string; enabled: boolean }[],
  progress: [] as PackProgress[],
  saveAs: "",
  owner: "ann" as string | null,
  library: null as CharacterWorlds | null,
  catalog: { ok: false, error: "OFFLINE" } as ServiceResult,
  service: "https://one.example",
  download: new Uint8Array(),
});

/** The channels of packs and apps over real workspaces, conversations and characters. `scene` is all the rest. */
export function packBench() {
  const scene = newScene();
  const bench = new ChannelBench((context) => {
    Object.assign(scene, newScene());
    bench.busy.clear();
    const enabled = () => [...scene.skills].flatMap(([id, isOn]) => (isOn ? id : []));
    const set = (id: string, isOn: boolean) => {
      scene.skills.set(id, isOn);
      return { ok: true } as const;
    };
    const neighbours: AppNeighbours = {
      ...context,
      readLearnedConventions,
      writeLearnedConventions,
      compareSemver,
      skills: {
        getEnabledRegistrySkillIds: enabled,
        getGloballyEnabledSkillIds: enabled,
        isInstalled: (id) => scene.skills.has(id),
        listOutdatedIds: async () => [],
        installFromRegistry: async (id) =>
          id === "missing" ? { ok: false, error: "NOT_FOUND" } : set(id, false),
        enable: (id) => set(id, true),
        listWorkspaceSkillExports: () => scene.ownSkills,
        restoreWorkspaceSkills: (skills) => skills.map(({ id }) => id),
      },
      tasks: {
        entryName: AUTOMATIONS_ENTRY,
        preview: () => [],
        write: () => ({ text: null, count: 0 }),
        read: readAutomationEntry,
        importPaused: () => ({ ok: false, error: "SCHEDULER_UNAVAILABLE" }),
      },
      characters: characterPackSection({ ...context, characterWorlds: async () => characterWorlds() }),
      service: {
        workspaceAppCatalog: async () => scene.catalog,
        workspaceAppDownload: async () => ({ ok: false, error: "OFFLINE" }),
        proxyAwareFetch: async (url) =>
          new Response(scene.download, { status: `${url}`.endsWith("gone") ? 404 : 200 }),
      },
      serviceAddress: () => scene.service,
      installedRuntimePackIds: () => new Set(),
      installRuntimePack: async () => ({ ok: false, error: "NO_SERVICE_URL" }),
      loadPublicKey: () => PUBLISHER.publicKey,
      removeWorkspace: (id) => removeWorkspace(context, id),
      isTurnRunning: () => bench.busy.size > 0,
      withRunnerChange: async (change) => (bench.busy.size > 0 ? { ok: false, error: "BUSY" } : change()),
    };
    const { channels, dialogs } = context.shell;
    const shell = {
      ...context.shell,
      channels: {
        ...channels,
        push: (_channel: string, told: unknown) => void scene.progress.push(told as PackProgress),
      },
      dialogs: { ...dialogs, save: async () => scene.saveAs },
    };
    registerWorkspaceExportHandlers(shell, neighbours);
    registerWorkspaceImportHandlers(shell, neighbours);
    registerWorkspaceAppHandlers(shell, neighbours);
  });
  function characterWorlds(): CharacterWorlds {
    scene.library ??= openCharacterWorlds({
      stores: bench.context.sessions.stores(),
      homeFolder: bench.folder,
      scriptsDir: bench.folder,
      resolveOwnerScope: () => scene.owner,
      readRollout: () => ({ enabled: true }),
      getLocale: () => "en",
    });
    return scene.library;
  }
  return { bench, scene, characterWorlds };
}

export type Tree = Record<string, string>;

export function writeTree(folder: string, tree: Tree): void {
  for (const [name, content] of Object.entries(tree)) {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true });
    writeFileSync(path.join(folder, name), content);
  }
}

/** Without the workbench's own folder. */
export function readTree(folder: string): Tree {
  const names = readdirSync(folder, { recursive: true, encoding: "utf8" }).filter(
    (name) => !name.startsWith(".tovix-work/") && statSync(path.join(folder, name)).isFile(),
  );
  return Object.fromEntries(names.map((name) => [name, readFileSync(path.join(folder, name), "utf8")]));
}

/** An entry named "…link" is a link. In a name, "@@" becomes ".." and "~" a slash, which the writer would refuse. */
export async function packOf(manifest: object | string, entries: Tree): Promise<Buffer> {
  const zip = new ZipFile();
  const text =
    typeof manifest === "string"
      ? manifest
      : JSON.stringify({ schemaVersion: 1, kind: "tovix-workspace-pack", ...manifest });
  for (const [name, content] of Object.entries({ ...entries, "tovix-workspace.json": text }))
    zip.addBuffer(Buffer.from(content), name, { mode: name.endsWith("link") ? 0o120777 : 0o100644 });
  zip.end();
  let bytes = (await buffer(zip.outputStream)).toString("latin1");
  for (const name of Object.keys(entries))
    bytes = bytes.replaceAll(name, name.replaceAll("@@", "..").replaceAll("~", "/"));
  return Buffer.from(bytes, "latin1");
}
