// CSS 做不到的写在这里。画面只由 t（秒）决定：不用定时器、当前时间和随机数。
window.omDraw = (t) => {
  const progress = Math.min(1, Math.max(0, (t - 4.2) / 2));
  document.getElementById("minutes").textContent = Math.round(135 * (1 - (1 - progress) ** 3));
};
