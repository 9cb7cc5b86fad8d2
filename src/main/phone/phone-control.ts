import { errorMessage, getLogger } from "../base/index.ts";
import type { PairingManager } from "./pairing/manager.ts";
import type { PhoneSurroundings } from "./pairing/open.ts";
import { rememberedGrantOf } from "./pairing/remembered.ts";

/** Holds the pairing of whoever is signed in. Its code is loaded for the pairing page, or for a phone paired before. */
export class PhoneControl {
  readonly #surroundings: PhoneSurroundings;
  #manager: PairingManager | null = null;
  #isClosed = false;

  constructor(surroundings: PhoneSurroundings) {
    this.#surroundings = surroundings;
  }

  async pairing(): Promise<PairingManager> {
    const { openPairing } = await import("./pairing/open.ts");
    if (this.#isClosed) throw new Error("The application is ending.");
    this.#manager ??= openPairing(this.#surroundings, this.#remembered());
    return this.#manager;
  }

  /** Connects the user's phone, if there is one. */
  resume(): void {
    if (this.#remembered().read() === null) return;
    this.pairing()
      .then((manager) => manager.resume())
      .catch((error: unknown) => {
        getLogger("mobile-pairing").warn("the paired phone is not connected: %s", errorMessage(error));
      });
  }

  /** The phone of the user before is cut off at once. */
  handlePrincipalChange(): void {
    this.#manager?.close();
    this.#manager = null;
    this.resume();
  }

  close(): void {
    this.#isClosed = true;
    this.#manager?.close();
  }

  #remembered() {
    return rememberedGrantOf(this.#surroundings.service.accountStatus().user?.id);
  }
}
