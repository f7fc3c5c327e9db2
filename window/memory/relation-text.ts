import { i18n } from "#window/lib";

/** A relation's name in the interface's language; its id when it has none. */
export function relationText(relation: string): string {
  const names: Record<string, string> = i18n.t("graph:graphLink.relations", {
    returnObjects: true,
  });
  return names[relation] ?? relation;
}
