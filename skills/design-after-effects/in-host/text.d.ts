/**
 * Types the default import of a .jsx file as a string.
 */
declare module "*.jsx" {
  const text: string;
  export default text;
}
