export { WebCredentialStore } from "./credential-store.ts";
export { lookAtForm } from "./form-look.ts";
export { createLearningGuides, type LearningGuides } from "./learning-skill.ts";
export { createPageLogin } from "./page-login.ts";
export { createRelogin } from "./relogin.ts";
