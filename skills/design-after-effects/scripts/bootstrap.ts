// The texts that After Effects is sent.
import loading from "../in-host/bootstrap.jsx" with { type: "text" };
import readiness from "../in-host/readiness.jsx" with { type: "text" };

export interface Attempt {
  panel: string;
  permit: string;
  ack: string;
  nonce: string;
  expiresAt: number;
  enableScriptAccess?: boolean;
  keepApplicationOpen?: boolean;
}

/** In plain ASCII: After Effects guesses a file's encoding, and its strings may not hold U+2028. */
const literal = (value: unknown) =>
  JSON.stringify(value, (_, one) => (typeof one === "string" ? one.replaceAll("\\", "/") : one)).replace(
    /[^ -~]/g,
    (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );

export const bootstrap = (attempt: Attempt) =>
  `var designAttempt = ${literal(attempt)};\n${readiness}\n${loading}`;

/** It only looks, and leaves no global behind. */
export const diagnosticScript = () =>
  `(function () {\n${readiness}\nreturn designEncode(designReadiness());\n})();`;
