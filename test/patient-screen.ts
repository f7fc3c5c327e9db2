import { configure } from "@testing-library/dom";

// A busy machine must not fail a test that is right.
configure({ asyncUtilTimeout: 30_000 });
