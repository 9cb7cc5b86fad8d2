import { execFile } from "node:child_process";
import { accessSync, existsSync, readlinkSync, renameSync, rmSync, symlinkSync } from "node:fs";
import { access, readdir, readlink, rename, rm } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import valid from "semver/functions/valid.js";
import { numberOf, textOf } from "../../shared/values/index.ts";
import { downloadArtifactToFile, errorMessage, getLogger, isFolderOrInside } from "../base/index.ts";
import { unpackArchive } from "../runtime-packs/index.ts";
import { normalizeBaseUrl, proxyAwareFetch } from "../service/index.ts";
import { currentPlatformKey } from "./addresses.ts";
import { fetchSignedDocument } from "./signed-document.ts";

/** The archive's top folder, and the launcher in it. `scripts/package.mjs` lays them out. */
const PACKAGE_NAME = "tovix-workbench";
const MAIN_FILE = "dist/main/main.js";
const DOWNLOAD_LIMITS = { timeoutMs: 6 * 60 * 60_000, stallMs: 60_000 };

/** What a feed's signed `latest.json` says. */
export interface FeedRelease {
  readonly version: string;
  readonly url: string;
  readonly size: number;
  readonly sha256: string;
}

/** Brings a release onto the machine. Each member throws its reason, and leaves the running version as it is. */
export interface Updater {
  readFeed(feedUrl: string): Promise<FeedRelease>;
  /** Downloads and checks a release, and lays it beside the running one. */
  stage(release: FeedRelease, onProgress: (transferredBytes: number) => void): Promise<void>;
  /** Makes a staged version the one that the next start runs. */
  activate(version: string): void;
}

/** Updates an installation that keeps each version in `versions/<version>/`, and whose launcher follows the link `current`. */
export class PackageUpdater implements Updater {
  readonly launcher: string;
  readonly #runningVersion: string;
  readonly #versionsDir: string;
  readonly #incomingDir: string;
  readonly #currentLink: string;
  readonly #loadPublicKey: () => string;

  constructor(runningDir: string, loadPublicKey: () => string) {
    this.#runningVersion = path.basename(runningDir);
    this.#versionsDir = path.dirname(runningDir);
    this.#incomingDir = path.join(this.#versionsDir, ".incoming");
    this.#currentLink = path.join(this.#versionsDir, "..", "current");
    this.launcher = path.join(this.#versionsDir, "..", PACKAGE_NAME);
    this.#loadPublicKey = loadPublicKey;
  }

  async readFeed(feedUrl: string): Promise<FeedRelease> {
    const address = `${normalizeBaseUrl(feedUrl)}/latest.json`;
    const feed = await fetchSignedDocument(address, this.#loadPublicKey());
    if (!feed.ok) throw new Error(feed.detail ?? feed.error);
    const { document } = feed;
    if (document.platformKey !== currentPlatformKey()) throw new Error("NO_PLATFORM_PACKAGE");
    // The version becomes the name of a folder.
    const version = valid(textOf(document.version));
    const [file, sha256, size] = [textOf(document.file), textOf(document.sha256), numberOf(document.size)];
    if (!version || !file || !sha256 || !size) throw new Error("INVALID_FEED");
    return { version, url: new URL(file, address).href, size, sha256 };
  }

  async stage(release: FeedRelease, onProgress: (transferredBytes: number) => void): Promise<void> {
    const incoming = this.#incomingDir;
    const archive = path.join(incoming, "package.tar.gz");
    const staged = path.join(this.#versionsDir, release.version);
    // What a download left that was cut off.
    await removeFolder(incoming);
    try {
      const options = { fetch: proxyAwareFetch, ...DOWNLOAD_LIMITS, maxBytes: release.size, onProgress };
      const { bytes, sha256 } = await downloadArtifactToFile(release.url, archive, options);
      if (bytes !== release.size || sha256 !== release.sha256) throw new Error("CHECKSUM_MISMATCH");
      await unpackArchive(archive, incoming);
      const unpacked = path.join(incoming, PACKAGE_NAME, "versions", release.version);
      await access(path.join(unpacked, MAIN_FILE));
      await refuseLinksOutOf(unpacked);
      await this.#discard(release.version);
      await rename(unpacked, staged);
      await flushToDisk(staged);
      await this.#discardVersionsBut(release.version).catch(warnOfLeftovers);
    } finally {
      await removeFolder(incoming).catch(warnOfLeftovers);
    }
  }

  /** One rename, so that a crash leaves the old link or the new one. */
  activate(version: string): void {
    // With a link to a version that is gone, the application would never start again.
    accessSync(path.join(this.#versionsDir, version, MAIN_FILE));
    const next = `${this.#currentLink}.next`;
    rmSync(next, { force: true });
    symlinkSync(path.join("versions", version), next);
    renameSync(next, this.#currentLink);
  }

  /** The running version stays until the update after this one: jobs that outlive it still use its Node.js. */
  async #discardVersionsBut(staged: string): Promise<void> {
    const kept = [staged, this.#runningVersion, path.basename(readlinkSync(this.#currentLink))];
    for (const name of await readdir(this.#versionsDir))
      if (valid(name) && !kept.includes(name)) await this.#discard(name);
  }

  /** One rename into the folder that is removed afterwards: a version is whole or gone, whenever the process ends. */
  async #discard(version: string): Promise<void> {
    const folder = path.join(this.#versionsDir, version);
    if (existsSync(folder)) await rename(folder, path.join(this.#incomingDir, version));
  }
}

/** The version's folder is moved, so a link to another part of the archive would then lead to anything. */
async function refuseLinksOutOf(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isSymbolicLink()) continue;
    const target = await readlink(path.join(entry.parentPath, entry.name));
    if (!isFolderOrInside(folder, path.resolve(entry.parentPath, target)))
      throw new Error("LINK_LEAVES_PACKAGE");
  }
}

/**
 * Else a power cut soon after the update could leave a version of empty files as the one that starts. One call for the
 * file system: a version has thousands of files.
 */
async function flushToDisk(folder: string): Promise<void> {
  await promisify(execFile)("sync", ["-f", folder]).catch((error: unknown) => {
    getLogger("update-manager").warn("the new version is not flushed: %s", errorMessage(error));
  });
}

const warnOfLeftovers = (error: unknown) =>
  getLogger("update-manager").warn("old files stay until the next update: %s", errorMessage(error));

const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true });
