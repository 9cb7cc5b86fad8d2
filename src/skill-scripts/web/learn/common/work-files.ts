/* Names that more than one program of learning must know. */

export const SOURCE_MAP_FILE = "frontend-source-map.json";
export const SPEC_FILE = "web-system-spec.json";
/** What the finaliser has printed. */
export const RESULT_FILE = "finalize-result.json";

export const OWNER_ONLY = 0o600;
