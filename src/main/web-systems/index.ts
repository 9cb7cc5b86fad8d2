export { WebCredentialStore } from "./credential-store.ts";
export { createLearningGuides, type LearningGuides } from "./learning-skill.ts";
export { createRelogin } from "./relogin.ts";
