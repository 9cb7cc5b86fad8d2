export { equationInField, formulaInField, inTex, KEPT_NAME, placedInField } from "./equation-fields.ts";
export { withFormulasKept } from "./old-files.ts";
