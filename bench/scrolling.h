#pragma once

// Scrolls the page's list by three speeds, for two seconds each. Answers how many frames a second each of them had.
inline constexpr char scroll[] = R"js(
    const list = document.querySelector('.scroller'), rates = [];
    for (const step of [12, 60, 400]) {
        let frames = 0;
        list.scrollTop = 0;
        const start = performance.now();
        while (performance.now() - start < 2000) {
            await new Promise(requestAnimationFrame);
            list.scrollTop += step;
            ++frames;
        }
        rates.push((frames * 1000 / (performance.now() - start)).toFixed(0));
    }
    return rates.join(' ');)js";
