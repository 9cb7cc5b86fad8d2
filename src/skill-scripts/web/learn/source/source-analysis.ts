import { StringDecoder } from "node:string_decoder";
import type { FrontendSourceMap, SourceAsset } from "../../model/index.ts";
import type { Scope } from "../common/scope.ts";
import { extractHintsFromSource } from "./extract-hints.ts";
import { HintList } from "./hint-list.ts";

export interface SourceLimits {
  readonly maxAssets: number;
  readonly maxAssetBytes: number;
  readonly maxTotalBytes: number;
  readonly maxHints: number;
}

/** Takes the scripts one by one, and keeps of each only its size and the paths that it names. */
export class SourceAnalysis {
  readonly warnings = new Set<string>();
  readonly #limits: SourceLimits;
  readonly #assets: SourceAsset[] = [];
  readonly #routes = new HintList();
  readonly #api = new HintList();
  #analyzedBytes = 0;

  constructor(limits: SourceLimits) {
    this.#limits = limits;
  }

  /** Asked for each further script. A refusal is noted among the warnings. */
  admitsAnother(): boolean {
    if (this.#assets.length >= this.#limits.maxAssets) this.warnings.add("ASSET_LIMIT_REACHED");
    else if (this.#analyzedBytes >= this.#limits.maxTotalBytes)
      this.warnings.add("TOTAL_ASSET_BYTES_LIMIT_REACHED");
    else return true;
    return false;
  }

  add(url: string, script: Buffer): void {
    const budget = Math.min(this.#limits.maxAssetBytes, this.#limits.maxTotalBytes - this.#analyzedBytes);
    // The decoder holds back a character that the cut has split.
    const text = new StringDecoder().write(script.subarray(0, budget));
    const { api, routes } = extractHintsFromSource(text);
    const analyzedBytes = Buffer.byteLength(text);
    this.#analyzedBytes += analyzedBytes;
    this.#assets.push({
      url,
      byteSize: script.length,
      analyzedBytes,
      truncated: script.length > budget,
      routeHintCount: this.#routes.addAll(routes, url),
      apiHintCount: this.#api.addAll(api, url),
    });
  }

  map({ baseUrl, allowedDomains }: Scope, fetchedAssetCount: number): FrontendSourceMap {
    const { maxHints, ...limits } = this.#limits;
    const [assets, routeHints, apiHints] = [
      this.#assets,
      this.#routes.first(maxHints),
      this.#api.first(maxHints),
    ];
    return {
      ok: true,
      schemaVersion: 1,
      kind: "frontend-source-map",
      baseUrl,
      allowedDomains,
      assets,
      routeHints,
      apiHints,
      coverage: {
        assetCount: assets.length,
        routeHintCount: routeHints.length,
        apiHintCount: apiHints.length,
        truncatedAssetCount: assets.filter(({ truncated }) => truncated).length,
        analyzedBytes: this.#analyzedBytes,
        ...limits,
        ...(fetchedAssetCount > 0 && { fetchedAssetCount }),
      },
      warnings: [...this.warnings],
    };
  }
}
