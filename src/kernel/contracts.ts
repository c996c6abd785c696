/** What rooms hand to each other without knowing the classes behind it. */

export interface ActiveModelHandleLike<M> {
  loadModel(model: M): Promise<M | undefined>;
  unsetModel(): Promise<M | undefined>;
  getModel(): Promise<M | undefined>;
  hasModel(): Promise<boolean>;
}

export interface KeyExtractor<E, K = string> {
  extractKey(entry: E): K | Promise<K>;
}

export interface Translator {
  getTranslation(group: string, key: string): string;
}
