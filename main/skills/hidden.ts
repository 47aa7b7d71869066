/** Skills that stay out of every list; their folders are still read by those who know them. */
const HIDDEN: Record<string, string> = {
  /** Their documents name references or scripts that are missing. */
  incomplete: `
    vibe-knowledge-film typography-product-tvc mg-voiceover-animation-generator pet-keynote-video
    editable-product-motion-films voiceover-direction content-strategy skill-creator skill-reviewer`,
  /** They need services or programs that the workbench does not connect. */
  unsupportedCapabilities: `
    voice-design voice-clone podcast-studio podcast-marketing podcast-to-content-suite sports-podcast-outline
    writing-fragments social-caption ad-creative co-op-game-intro-generator dot-matrix-brand-wordmark-motion
    handdrawn-live-video-generator ip-toy-grid-motion tobrin-movie-style poster-motion-generator
    video-deconstruct-analyzer control-in-app-browser architecture-flythrough architecture-flythrough-video
    blender-product-film blender-workflow olvent-blender-previs interior-modeling-render design-after-effects
    design-photoshop houdini-workflow touchdesigner-workflow design-other-platform dreamina-cli`,
  /** They work with code in a local folder. */
  requiresLocalCodeEnv: `
    app-ui-flow-motion audiobook brand-kinetic-typography-promo collage-performance-mv
    depth-guided-animation-generator frontend-slides handdrawn-explainer-video interactive-explainer-animations
    material-propagation-poster multilingual-hand-drawn-story-video product-dynamic-poster-video
    retro-collage-motion-film shot-by-shot-study subtitle-correction talking-head-to-animation ui-motion
    video-transcript vox-style-video-generator watercolor-ink-animation wedding-couple-video-maker`,
  /** Hardly more than a few rules of wording. */
  minimalPromptOnly: `
    video-segments narrative-script character-reference short-drama-production micro-expression-video-generator
    scene-reference stamp-photo-motion logo-creative-material-motion-lab cultural-pattern-visual-system-generator
    storyboard-keyframes h3-prompt-expert h3-realistic-prompt creator-pov`,
  /** The genre skills took their place and still read their references. */
  supersededByGenreSkills: "daihuo-shipin duanju-daihuo",
};

export const HIDDEN_SKILL_GROUPS: Record<string, readonly string[]> = Object.fromEntries(
  Object.entries(HIDDEN).map(([group, ids]) => [group, ids.trim().split(/\s+/)]),
);
export const HIDDEN_SKILL_IDS: ReadonlySet<string> = new Set(Object.values(HIDDEN_SKILL_GROUPS).flat());
