export { type PersonaCanonical, preparePersonaRevision } from "./persona.ts";
