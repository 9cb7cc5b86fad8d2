export { WebCredentialStore } from "./credential-store.ts";
export { createWebLearning, type WebLearning } from "./learning-skill.ts";
export { createRelogin } from "./relogin.ts";
