import { hasText, t } from "./locale.ts";

/** What has a stable id brings a name of its own, which holds where the tables have none. */
export interface Named {
  id?: string;
  label?: string;
  description?: string;
}

function named(prefix: string, { id, label }: Named): string {
  const key = `${prefix}.${id}.label`;
  return id && hasText(key) ? t(key) : (label ?? "");
}

function described(prefix: string, { id, description }: Named): string {
  const key = `${prefix}.${id}.desc`;
  return id && hasText(key) ? t(key) : (description ?? "");
}

export const tModel = (preset: Named): string => named("model", preset);
export const tModelDesc = (preset: Named): string => described("model", preset);
export const tPermission = (mode: Named): string => named("permission", mode);
export const tPermissionDesc = (mode: Named): string => described("permission", mode);
export const tSearchProvider = (provider: Named): string => named("search.provider", provider);
export const tSearchProviderDesc = (provider: Named): string => described("search.provider", provider);

export function tSkillCategory(id: string): string {
  const key = `skills.category.${id}`;
  return hasText(key) ? t(key) : id;
}
