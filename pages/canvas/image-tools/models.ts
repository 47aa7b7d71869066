import type { CatalogEntry } from "../../../common/models/types";

/** Those that keep to a mask and can leave a background transparent. */
export const maskingModels = (all: CatalogEntry[]) => all.filter(({ id }) => /^gpt-image-2\.[56]-/i.test(id));
