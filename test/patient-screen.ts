import { configure } from "@testing-library/dom";
import { DESKTOP_LOCALES, loadAllTexts } from "#catalogue";
import { addTexts } from "#window/lib";

// A busy machine must not fail a test that is right.
configure({ asyncUtilTimeout: 30_000 });

// The program loads one language when it starts; tests choose theirs at once.
const texts = await loadAllTexts();
for (const locale of DESKTOP_LOCALES) addTexts(locale, texts[locale]);
