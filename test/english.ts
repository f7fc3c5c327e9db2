import { createInstance } from "i18next";
import { loadAllTexts, type HostTexts } from "#catalogue";

const texts = createInstance();
await texts.init({
  resources: await loadAllTexts(),
  lng: "en",
  interpolation: { escapeValue: false },
});

/** The host's texts in English, for rooms that are lent them. */
export const t: HostTexts = (key, values = {}) => texts.t(`main:${key}`, values);
