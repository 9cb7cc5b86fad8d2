/** A path that a script of the system names. */
export interface SourceHint {
  readonly path: string;
  /** The addresses of the scripts that name it. */
  readonly sources: readonly string[];
  /**
   * There is no "high" here, unlike the confidence of a business object's field.
   */
  readonly confidence: "low" | "medium";
  readonly methods?: readonly string[];
  /** Present when `methods` holds exactly one. */
  readonly method?: string;
  readonly callsites?: readonly string[];
}

export interface SourceAsset {
  readonly url: string;
  readonly byteSize: number;
  readonly analyzedBytes: number;
  /**
   * The system profile counts the assets with this flag when the coverage has no
   * `truncatedAssetCount`.
   */
  readonly truncated: boolean;
  readonly routeHintCount: number;
  readonly apiHintCount: number;
}

/** `frontend-source-map.json`. */
export interface FrontendSourceMap {
  readonly ok: true;
  readonly schemaVersion: 1;
  readonly kind: "frontend-source-map";
  readonly baseUrl: string;
  readonly allowedDomains: readonly string[];
  readonly assets: readonly SourceAsset[];
  readonly routeHints: readonly SourceHint[];
  readonly apiHints: readonly SourceHint[];
  /**
   * Totals beside the lists they describe; whoever changes a list must change its total too,
   * because the system profile prefers the total.
   */
  readonly coverage: {
    readonly assetCount: number;
    readonly routeHintCount: number;
    readonly apiHintCount: number;
    readonly truncatedAssetCount: number;
    readonly analyzedBytes: number;
    readonly maxAssets: number;
    readonly maxAssetBytes: number;
    readonly maxTotalBytes: number;
    /**
     * The only optional total, so a reader must allow for its absence.
     */
    readonly fetchedAssetCount?: number;
  };
  readonly warnings: readonly string[];
}
