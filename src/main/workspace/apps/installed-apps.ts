/*
 * Keeps the records of installed apps in one JSON file in the user's data folder. The file holds
 * two tables, one with the active copy of each app and one with every copy, besides a bounded
 * history. Reading goes through `stateOf` and `installedAppOf`, which bring old or damaged content
 * into the present form, and lookups through `copiesIn`. Writing goes through `change`, which
 * works on the state handed to it by the document, so both tables and the history change together.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import path from "node:path";
import type {
  InstalledDependencies,
  InstalledWorkspaceApp,
  RecordedApp,
} from "../../../shared/channels/index.ts";
import {
  compareCodeUnits,
  fieldsOf,
  isPlainRecord,
  type LooseRecord,
  listOf,
  plainText,
  recordOf,
  textOf,
  uniqueStrings,
} from "../../../shared/values/index.ts";
import { JsonDocument } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";

/**
 * With 100 entries kept, one more pushes out the oldest.
 */
const MAX_HISTORY = 100;

type Records = Readonly<Record<string, InstalledWorkspaceApp>>;

/**
 * An active copy normally stands in both tables, once under its app's id and once under its own,
 * so a change to one table has to be made in the other too.
 */
interface WorkspaceAppsState {
  readonly schemaVersion: 1;
  /** The active copy of each app, by app id. */
  readonly apps: Records;
  /** Every copy, by instance id. */
  readonly instances: Records;
  /** Replaced and removed records, the oldest first. Nothing reads them. */
  readonly history: readonly unknown[];
}

const EMPTY: WorkspaceAppsState = { schemaVersion: 1, apps: {}, instances: {}, history: [] };
const file = new JsonDocument({ file: () => userDataPath("workspace-apps.json"), parse: stateOf });

export interface AppCopies {
  /** The newest first. */
  readonly instances: readonly InstalledWorkspaceApp[];
  /**
   * Null only when the records hold no copy of the app at all.
   */
  readonly active: InstalledWorkspaceApp | null;
}

export const installedCopiesOf = (appId: string): AppCopies => copiesIn(file.readOr(EMPTY), appId);

/**
 * What is known once a workspace is in place. `replaced` decides whether a record is overwritten
 * or added, and `isUnsigned` whether the new one may become active.
 */
export interface Installation {
  /** The catalogue's entry, or as much of one as a pack says. */
  readonly app: LooseRecord;
  readonly manifest: LooseRecord;
  readonly projectId: string;
  readonly projectName: string;
  readonly workspacePath: string;
  readonly installedDependencies: InstalledDependencies;
  /** Without it there is one more copy. */
  readonly replaced?: InstalledWorkspaceApp | null;
  /** Anybody's pack can name any app, so it takes the place of no copy that is there. */
  readonly isUnsigned?: boolean;
}

/** The copy becomes its app's active one, which the store opens and updates. Null for an app without an id, which is not recorded. */
export function recordInstalled({
  app,
  manifest,
  replaced,
  isUnsigned = false,
  workspacePath,
  ...made
}: Installation): RecordedApp | null {
  // The catalogue's id wins over the manifest's, in the same order in which `install` looks for
  // the current copy.
  const id = (plainText(app.id) || plainText(manifest.appId)).trim();
  if (!id) return null;
  const now = new Date().toISOString();
  // A replaced copy hands on its instance id and its first installation time, so its entry is
  // overwritten and keeps its age. A new copy gets a random id and is added beside the others.
  // Going through `installedAppOf` gives the record the same form as one read from the file.
  const record = installedAppOf({
    ...made,
    id,
    instanceId: replaced?.instanceId ?? randomUUID(),
    name: manifest.name || app.name || id,
    version: manifest.version || app.latestVersion,
    catalogVersion: app.latestVersion,
    path: workspacePath,
    installParentDir: path.dirname(workspacePath),
    managedByAppStore: true,
    sha256: app.sha256,
    downloadUrl: app.downloadUrl,
    installedAt: replaced?.installedAt || now,
    updatedAt: now,
    appRuntime: manifest.appRuntime,
  });
  change((state) => {
    const { active } = copiesIn(state, id);
    // An unsigned copy leaves the active one in place as long as that one's folder exists. It is
    // still entered under `instances` below, so it is listed without being what the store updates.
    const kept = isUnsigned && active && existsSync(active.path) ? active : record;
    return {
      apps: { ...state.apps, [id]: kept },
      instances: { ...state.instances, [record.instanceId]: record },
      history: replaced ? [{ ...replaced, supersededAt: now }] : [],
    };
  });
  // The superseded fields are for the caller, which removes the old project by them. They are not
  // part of the stored record.
  return {
    ...record,
    supersededProjectId: replaced?.projectId ?? null,
    supersededPath: replaced?.path ?? null,
  };
}

/**
 * Drops every copy of the app from both tables, not just the active one, and moves the instances
 * into the history. It touches the records only, no folder.
 */
export function forgetInstalled(appId: string): void {
  const removedAt = new Date().toISOString();
  const others = (records: Records) =>
    Object.fromEntries(Object.entries(records).filter(([, { id }]) => id !== appId));
  change((state) => ({
    apps: others(state.apps),
    instances: others(state.instances),
    history: copiesIn(state, appId).instances.map((instance) => ({ ...instance, removedAt })),
  }));
}

/** `next` answers the new records, and what the history gains. */
function change(next: (state: WorkspaceAppsState) => Omit<WorkspaceAppsState, "schemaVersion">): void {
  // The history from `next` holds additions only. It is appended to the old one and cut from the
  // front, so a caller neither repeats nor trims what is there.
  file.update((state = EMPTY) => {
    const { history, ...records } = next(state);
    return { schemaVersion: 1, ...records, history: [...state.history, ...history].slice(-MAX_HISTORY) };
  });
}

function copiesIn(state: WorkspaceAppsState, appId: string): AppCopies {
  // Compares the id inside the record and not the key, since `instances` is keyed by instance id.
  const ofApp = (records: Records) => Object.values(records).filter(({ id }) => id === appId);
  const timeOf = ({ updatedAt, installedAt }: InstalledWorkspaceApp) => updatedAt || installedAt;
  // The times written here come from `toISOString`, whose text order is also their order in time.
  // The arguments are swapped to put the newest first, and a record without any time sorts last.
  // The filter has made a new array, so sorting leaves the state alone.
  const instances = ofApp(state.instances).sort((one, other) => compareCodeUnits(timeOf(other), timeOf(one)));
  // If the table of active copies lacks the app, its newest copy takes that role.
  return { instances, active: ofApp(state.apps)[0] ?? instances[0] ?? null };
}

/** The earlier form of the file knows one copy of each app, and no instance ids. */
function stateOf(content: unknown): WorkspaceAppsState | undefined {
  const { apps: storedApps, instances: storedInstances, history } = fieldsOf(content);
  // Without a table of apps the content is not taken for a state at all, and the readers start
  // from `EMPTY`.
  if (!isPlainRecord(storedApps)) return undefined;
  // A damaged entry is left out by itself and does not cost the others.
  const entries = (stored: LooseRecord) =>
    Object.entries(stored).flatMap(([key, value]) => (isPlainRecord(value) ? [{ key, value }] : []));
  const apps = entries(storedApps).map(({ key, value }) => {
    // The id is built from stored values and not at random, so that each read gives the same one
    // until the file is next written. Key "notes" with project "p1" gives "notes:p1"; without a
    // project the path is used, and "default" without either.
    const instanceId =
      value.instanceId || `${key}:${plainText(value.projectId) || plainText(value.path) || "default"}`;
    return installedAppOf({ ...value, id: key, instanceId });
  });
  // The key is put after the spread and so wins over an instance id inside the value. With no
  // table of instances, the apps themselves serve as the only copies.
  const instances = isPlainRecord(storedInstances)
    ? entries(storedInstances).map(({ key, value }) => installedAppOf({ ...value, instanceId: key }))
    : apps;
  return {
    schemaVersion: 1,
    apps: Object.fromEntries(apps.map((app) => [app.id, app])),
    instances: Object.fromEntries(instances.map((instance) => [instance.instanceId, instance])),
    history: listOf(history),
  };
}

/**
 * Every field is named, so unknown ones are dropped and missing ones get a plain value of the
 * right type. A field added to the record has to be added here, or it is lost at both writing and
 * reading.
 */
function installedAppOf(given: LooseRecord): InstalledWorkspaceApp {
  const dependencies = fieldsOf(given.installedDependencies);
  // Without a runtime record nothing is made up: the empty result stands in place of an object
  // with blank paths.
  const runtime = recordOf(given.appRuntime);
  return {
    id: plainText(given.id),
    instanceId: plainText(given.instanceId),
    name: plainText(given.name),
    version: plainText(given.version),
    catalogVersion: plainText(given.catalogVersion),
    projectId: textOf(given.projectId),
    projectName: textOf(given.projectName),
    path: textOf(given.path),
    installParentDir: textOf(given.installParentDir),
    managedByAppStore: given.managedByAppStore === true,
    sha256: textOf(given.sha256).toLowerCase(),
    downloadUrl: textOf(given.downloadUrl),
    installedAt: textOf(given.installedAt),
    updatedAt: textOf(given.updatedAt),
    installedDependencies: {
      skills: uniqueStrings(dependencies.skills),
      runtimePacks: uniqueStrings(dependencies.runtimePacks),
    },
    appRuntime: runtime && {
      manifestPath: textOf(runtime.manifestPath),
      defaultEntrypoint: textOf(runtime.defaultEntrypoint),
      resultPath: textOf(runtime.resultPath),
    },
  };
}
