import type { LooseRecord } from "../../shared/values/index.ts";
import { errorMessage, getLogger, OWNER_ONLY, recordDocument } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import type { Secrets } from "../secrets/index.ts";
import { isOfService, type ServiceProfile } from "./addresses.ts";

const log = getLogger("remote-config");

/** The last configuration between two runs. It holds gateway tokens, so it is written sealed or not at all. */
export class ConfigCache {
  readonly #file = recordDocument(() => userDataPath("remote-config-cache.json"), { mode: OWNER_ONLY });
  readonly #profile: ServiceProfile;
  readonly #secrets: Secrets | null;
  #latest: LooseRecord | null = null;

  constructor(profile: ServiceProfile, secrets: Secrets | null) {
    this.#profile = profile;
    this.#secrets = secrets;
  }

  /** Null for whatever cannot be used. The user is not told: the next refresh makes up for it. */
  async read(): Promise<LooseRecord | null> {
    const read = this.#file.inspect();
    if (!this.#secrets || read.state !== "ok") return null;
    const state = await this.#secrets.unprotectJson(read.value.config);
    return state && isOfService(this.#profile, state) ? state : null;
  }

  /** Never rejects. Of writes that overlap, the last one stays. */
  async write(state: LooseRecord): Promise<void> {
    if (!this.#secrets) return;
    this.#latest = state;
    try {
      const config = await this.#secrets.protectJson({ ...state, service: this.#profile.id });
      if (this.#latest === state) this.#file.write({ config, updatedAt: new Date().toISOString() });
    } catch (error) {
      log.warn("the configuration holds for this run only: %s", errorMessage(error));
    }
  }
}
